import { userInfo } from "node:os";

/** What the computer calls the person's account, or nothing when its list has no entry for it. */
export function accountName(): string {
  try {
    return userInfo().username;
  } catch {
    return "";
  }
}
