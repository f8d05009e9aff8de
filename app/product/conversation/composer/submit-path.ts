import { PROMPT_MAX } from "#ipc/runs.ts";
import { needsOwnTurn } from "#lib/agent-runs/own-turn-commands.ts";
import { COMMENT_BODY_MAX } from "#shared/comments/comment-input.ts";
import type { QueueIntent } from "#shared/product/conversation.ts";
import type { PromptAttachment } from "#shared/product/prompt-attachments.ts";
import type { ThreadRunSettingsInput } from "#shared/product/run-settings.ts";
import { numberText } from "../../shell/base/figure-texts.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { ComposerPrompt } from "../../shell/services/conversation/run-intent.ts";
import { canSteer, type SendAs, sendAsLabels } from "../submit/queue-intent.ts";
import type { ChosenMention } from "./autocomplete/mention-search.ts";
import { addresses } from "./autocomplete/mention-token.ts";
import { commandArguments, commandText } from "./commands/command-text.ts";
import { parseSlashInput } from "./commands/parse-slash-input.ts";
import { expandSlashCommand, type SlashCommand } from "./commands/slash-command.ts";
import { promptAttachments, promptText } from "./input/composer-prompt.ts";
import { attachmentMarker, isTextFile } from "./input/prompt-files.ts";
import type { PromptSubmission } from "./input/prompt-input-context.ts";

/** A prompt as a composer hands it to its page. */
export type SubmittedPrompt = ComposerPrompt & {
  queueIntent?: QueueIntent | undefined;
  isAnswer?: boolean | undefined;
  /** Whom the prompt asks in a comment, in place of a run. */
  commentModelMention?: { engineId: string; handle: string; name: string; submissionId: string } | undefined;
  commentBotMention?: { slug: string; handle: string; name: string; submissionId: string } | undefined;
};

type SubmitPathOptions = {
  /** Says why the text stays where it is. */
  refuse(message: string): false;
  commands(): readonly SlashCommand[];
  /** Resolves once all commands are known. */
  commandsLoaded(): Promise<void>;
  /** Whom the text asks in place of a run. */
  mention(text: string): Promise<ChosenMention | null>;
  sendAs(): SendAs | undefined;
  /** Whether the model at work takes pictures. */
  seesPictures(): boolean;
  runSettings(): ThreadRunSettingsInput | null | undefined;
  /** Keeps the prompt as a todo; absent where there are none. */
  saveTodo?: ((todo: { args: string; attachments: readonly PromptAttachment[] }) => Promise<unknown>) | undefined;
  /** The prompt leaves now; what it answers is called when it did not. */
  onLeave(prompt: SubmittedPrompt): () => void;
  submit(prompt: SubmittedPrompt): Promise<boolean>;
};

/** Turns what was written into a prompt, an answer, a comment or a todo. False leaves it in the composer. */
export async function submitWritten(written: PromptSubmission, options: SubmitPathOptions): Promise<boolean> {
  const sendAs = options.sendAs();
  const asked = await options.mention(written.text);
  const isAnswer = sendAs === "answer" && !asked && !needsOwnTurn(written.text);
  const submission = isAnswer ? await withTextsInPlace(written) : written;
  const { text, files } = submission;
  const words = commandText(text);
  if (words.startsWith("/")) await options.commandsLoaded();
  const parsed = parseSlashInput(words, options.commands(), []);
  if (parsed.kind === "unknown") return options.refuse(unknownCommand(parsed.word));
  const command = parsed.kind === "prompt" ? parsed.command : undefined;
  const attachments = promptAttachments(files);
  if (command?.source === "todo" && options.saveTodo) {
    // Its files are kept beside it.
    try {
      await options.saveTodo({ args: words.replace(/^\/\S*/, "").trim(), attachments });
      return true;
    } catch (error) {
      return options.refuse(failureMessage(error, "The todo could not be saved."));
    }
  }

  const sent = sentText(submission, command);
  if (!sent) return false;
  const mention = asked && addresses(sent, asked.handle) ? asked : null;
  if (mention && attachments.length > 0)
    return options.refuse(`No files can go with a question to ${mention.name}. Remove them first.`);
  const tooLong = tooLongFor(mention, sent);
  if (tooLong) return options.refuse(tooLong);
  const mediaTypes = attachments.map(({ mediaType }) => mediaType);
  if (isAnswer && !canSteer({ text: sent, mediaTypes, seesPictures: options.seesPictures() }))
    return options.refuse(
      `An answer can’t take ${files.length === 1 ? "this file" : "these files"} along. Remove what it can’t, or choose “${sendAsLabels.next_task}”.`,
    );
  const prompt: SubmittedPrompt = {
    text: sent,
    attachments,
    ...(isAnswer ? { isAnswer } : { queueIntent: sendAs === "answer" ? undefined : sendAs }),
    runSettings: options.runSettings(),
    ...(mention && mentionFields(mention)),
  };
  const takeBack = options.onLeave(prompt);
  let isSent = false;
  try {
    isSent = await options.submit(prompt);
    return isSent;
  } finally {
    if (!isSent) takeBack();
  }
}

/** An answer has words only: what is in a text file stands among them. */
async function withTextsInPlace({ text, files }: PromptSubmission): Promise<PromptSubmission> {
  let inPlace = text;
  for (const { id, file } of files.filter(isTextFile)) {
    const content = (await file?.text()) ?? "";
    inPlace = inPlace.replaceAll(attachmentMarker(id), () => content);
  }
  return { text: inPlace, files: files.filter((file) => !isTextFile(file)) };
}

/** The words with which a text leaves, as far as they are known before it does. */
export function textToLeave(submission: PromptSubmission, commands: readonly SlashCommand[]): string {
  const parsed = parseSlashInput(commandText(submission.text), commands, []);
  return sentText(submission, parsed.kind === "prompt" ? parsed.command : undefined);
}

function sentText(submission: PromptSubmission, command: SlashCommand | undefined): string {
  return command
    ? expandSlashCommand(command, commandArguments(submission.text, submission.files))
    : unescaped(promptText(submission));
}

/** What is said of a text that a prompt, or a question to someone, has no room for. */
function tooLongFor(mention: ChosenMention | null, { length }: string): string | null {
  const limit = mention ? COMMENT_BODY_MAX : PROMPT_MAX;
  if (length <= limit) return null;
  return mention
    ? `A question to ${mention.name} has at most ${numberText(limit)} characters. Shorten it first.`
    : `A prompt has at most ${numberText(limit)} characters. Attach the long text as a file instead.`;
}

function unknownCommand(word: string): string {
  return word
    ? `There is no command “/${word}”. Begin with two slashes to send the text as it is.`
    : "Write the name of a command after the slash, or begin with two slashes to send the text as it is.";
}

/** Two slashes stand for a prompt that does begin with one. */
const unescaped = (text: string): string => (text.startsWith("//") ? text.slice(1) : text);

/** A prompt as it has to be written to be sent like this again. */
export function escaped(sent: string): string {
  const isRead = /^\/(?:goal|btw|todo|deep-test)(?:\s|$)/.test(sent);
  const isPath = /^\/[^\s/]+\//.test(sent);
  return sent.startsWith("/") && !isRead && !isPath ? `/${sent}` : sent;
}

function mentionFields(
  mention: ChosenMention,
): Pick<SubmittedPrompt, "commentModelMention"> | Pick<SubmittedPrompt, "commentBotMention"> {
  const { handle, name, submissionId } = mention;
  return mention.kind === "model"
    ? { commentModelMention: { engineId: mention.model.engineId, handle, name, submissionId } }
    : { commentBotMention: { slug: mention.specialist.slug, handle, name, submissionId } };
}
