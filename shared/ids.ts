import { z } from "zod";

/** Any 8-4-4-4-12 hexadecimal id: derived ids do not carry the version and variant digits of random ones. */
export const uuidSchema = z.guid();
