/*
 * Zod schemas for whole counts and dollar amounts; both accept 0 and refuse negatives.
 */
import { z } from "zod";

export const countSchema = z.int().min(0);
export const dollarsSchema = z.number().min(0);
