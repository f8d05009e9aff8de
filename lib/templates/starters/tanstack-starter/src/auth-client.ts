/*
 * Makes the one client through which the pages sign people up, in and out.
 */
import { createAuthClient } from "better-auth/react";

export const authClient = createAuthClient();
