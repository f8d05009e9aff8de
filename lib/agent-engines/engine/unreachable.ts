/** What the person reads while a run waits for the network, and when it has waited in vain. */
export const MODEL_UNREACHABLE =
  "The model can’t be reached. Check this Mac’s connection. Some networks want you to sign in on a web page first.";
