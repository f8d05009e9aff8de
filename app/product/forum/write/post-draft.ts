import { onScopeDispose, type Ref, ref, watch } from "vue";
import { toast } from "#kit/toast.ts";
import { FORUM_MEDIA_ACCEPT, MAX_FORUM_MEDIA_BYTES } from "#shared/forum-media.ts";
import { isOnAcceptList, withMediaType } from "../../conversation/composer/input/media-types.ts";
import {
  attachmentMarker,
  type PromptFile,
  splitAtMarkers,
  withoutMarkers,
} from "../../conversation/composer/input/prompt-files.ts";
import {
  createPromptInputContext,
  type PromptInputContext,
} from "../../conversation/composer/input/prompt-input-context.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import { splitForumBody } from "../media/forum-body.ts";

type PostDraftOptions = {
  /** The post as it is stored. */
  markdown: Ref<string>;
  uploading: Ref<boolean>;
  /** Stores a file, and gives the Markdown that shows it. */
  upload(file: File): Promise<string>;
};

/** A post for the editor of prompts: the blocks that show its media are chips there, which the person can move or remove. */
export function usePostDraft({ markdown, uploading, upload }: PostDraftOptions) {
  const input = createPromptInputContext();
  /** The blocks by the ids of their chips. Those of removed chips are kept, for the person may want them back. */
  const blocks = new Map<string, string>();
  const arrived = ref(0);
  let isGone = false;
  onScopeDispose(() => {
    isGone = true;
  });

  /** What the editor is to hold for a post that was written before. */
  function open(body: string): void {
    const files: PromptFile[] = [];
    const parts = splitForumBody(body).map((segment) => {
      if (segment.kind === "markdown") return segment.content;
      const { embed } = segment;
      const isImage = embed.kind === "image" || segment.content.trimStart().startsWith("!");
      const file = chip(embed.title, { isImage });
      files.push(file);
      blocks.set(file.id, segment.content);
      return attachmentMarker(file.id);
    });
    input.setFiles(files);
    input.setTextInput(parts.join("\n"));
  }

  let known = "";
  watch(
    markdown,
    (body) => {
      if (body === known) return;
      known = body;
      open(body);
    },
    { immediate: true, flush: "sync" },
  );
  watch([input.textInput, arrived], ([text]) => {
    known = withBlocks(text, blocks);
    markdown.value = known;
  });

  const pending = new Set<string>();
  async function send(file: File, { id }: PromptFile): Promise<void> {
    pending.add(id);
    uploading.value = true;
    try {
      blocks.set(id, await upload(file));
      arrived.value++;
    } catch (error) {
      if (!isGone) refuse(file, failureMessage(error, "It could not be stored."));
      input.removeFile(id);
    } finally {
      pending.delete(id);
      uploading.value = pending.size > 0;
    }
  }

  function addFiles(offered: Iterable<File>): PromptFile[] {
    return Array.from(offered, withForumType).flatMap((file) => {
      const fault = faultOf(file);
      if (fault) {
        refuse(file, fault);
        return [];
      }
      const added = chip(file.name, { isImage: file.type.startsWith("image/") });
      input.restoreFile(added);
      void send(file, added);
      return [added];
    });
  }

  const context: PromptInputContext = { ...input, addFiles };
  return {
    context,
    /** Where the medium of a chip is, once it is stored. */
    addressOf(id: string): string | null {
      const [segment] = splitForumBody(blocks.get(id) ?? "");
      return segment?.kind === "embed" ? segment.embed.url : null;
    },
  };
}

function chip(filename: string, { isImage }: { isImage: boolean }): PromptFile {
  // Not the file's own type: the chip of a text would offer to edit it.
  const mediaType = isImage ? "image/*" : "application/octet-stream";
  return { id: crypto.randomUUID(), type: "file", url: "", mediaType, filename };
}

/** The file under the type with which posts take it: every text that has none of its own there is plain text. */
function withForumType(file: File): File {
  const typed = withMediaType(file);
  if (!typed.type.startsWith("text/") || isOnAcceptList(typed, FORUM_MEDIA_ACCEPT)) return typed;
  return new File([typed], typed.name, { type: "text/plain" });
}

const refuse = (file: File, why: string) => toast.error(`${file.name} was not attached`, { description: why });

function faultOf(file: File): string | null {
  if (!isOnAcceptList(file, FORUM_MEDIA_ACCEPT))
    return "Posts take pictures, MP4 and WebM films, PDF, HTML, text, CSV and JSON.";
  if (file.size === 0) return "It is empty.";
  return file.size > MAX_FORUM_MEDIA_BYTES ? "It is larger than 50 MB." : null;
}

/** The text with the block of each chip on lines of its own, where Markdown finds it. */
export function withBlocks(text: string, blocks: ReadonlyMap<string, string>): string {
  let body = "";
  let isBehindBlock = false;
  for (const piece of splitAtMarkers(withoutMarkers(text, (id) => !blocks.has(id)))) {
    const block = typeof piece === "string" ? undefined : blocks.get(piece.id);
    if (block) {
      const before = body.replace(/[ \t]+$/, "");
      body = `${before}${before && !before.endsWith("\n") ? "\n" : ""}${block}`;
      isBehindBlock = true;
    } else if (typeof piece === "string") {
      const words = isBehindBlock ? piece.replace(/^[ \t]+/, "") : piece;
      if (words) {
        body += isBehindBlock && !words.startsWith("\n") ? `\n${words}` : words;
        isBehindBlock = false;
      }
    }
  }
  return body;
}
