import { config } from "zod";

// A page's security policy forbids compiling schemas to code, and a schema decides that when it is made:
// pages import this module before every other.
config({ jitless: true });
