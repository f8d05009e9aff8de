import type { MethodsOf } from "../../base/parts.ts";
import { offerMethods } from "../../base/parts.ts";
import type { ConversationOptions } from "./conversation.ts";
import { Conversation } from "./conversation.ts";
import type { TopicWorkOptions } from "./topic-work.ts";
import { TopicWork } from "./topic-work.ts";
import type { TurnAuthorityOptions } from "./turn-authority.ts";
import { TurnAuthority } from "./turn-authority.ts";

type TarnStores = ConversationOptions & TurnAuthorityOptions & Omit<TopicWorkOptions, "conversation">;

function tarnParts(stores: TarnStores) {
  const conversation = new Conversation(stores);
  return [conversation, new TopicWork({ ...stores, conversation }), new TurnAuthority(stores)] as const;
}

export interface LocalTarn extends MethodsOf<ReturnType<typeof tarnParts>> {}

/** The application's own agent as the person meets it. Each of its sides stands in the part that is named after it. */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor offers exactly these methods
export class LocalTarn {
  constructor(stores: TarnStores) {
    offerMethods(this, tarnParts(stores));
  }
}
