/*
 * Stores comments on a thread and, when one mentions a model or a specialist, has a read-only side
 * run answer it. A request first settles who is asked, then stores the comment, then stores a
 * waiting reply and starts a run for it. Reply and run share one run id, and by that id the end of
 * the run is written into the reply. When the controller starts or closes, the side runs are ended
 * first and the replies that still wait after them.
 */
import { randomUUID } from "node:crypto";
import type { CommentMention, LocalThreadComment } from "#ipc/comments.ts";
import type { ModelAttachment } from "#lib/agent-engines/history/attachment-text.ts";
import { quoteCommentedPlace } from "#lib/agent-runs/consultation/commented-place.ts";
import {
  botConsultationPrompt,
  describeCommentLocation,
  modelConsultationPrompt,
} from "#lib/agent-runs/consultation/consultation-prompt.ts";
import { resolveLocalEngine } from "#lib/agent-runs/payload/engine.ts";
import { base64DataUrl } from "#lib/attachments/base64-data-url.ts";
import { MENTIONABLE_SPECIALISTS } from "#lib/bots/bot-seeds.ts";
import { quoted } from "#lib/quoted.ts";
import type { CommentLocation } from "#shared/comment-location.ts";
import { CommentLocationSchema } from "#shared/comment-location.ts";
import { modelMentionHandle, parseMentionHandles } from "#shared/comments/mentions.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { sentenceOf } from "../../base/sentence-of.ts";
import type { Controller } from "../../facade/controller.ts";
import { CommentRefused } from "../../storage/comments/comment-record.ts";
import type { Consultation } from "../../storage/comments/consultation-replies.ts";
import type { CreateCommentInput } from "../../storage/comments/thread-comments.ts";
import { latestEngine } from "../../storage/runs/thread-engine.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import { finalMessage } from "../../streams/run-reads.ts";
import { failureToldBy } from "../coordinator/run-events.ts";
import type { StageEngine } from "../stage-engine.ts";
import { type AsideEnd, AsideRuns, type AsideServices } from "./aside-runs.ts";

export const CONSULTATION_LABEL = "model consultation";
/** For what its model asks. */
export const CONSULTATION_ANSWERS = {
  text: "Nobody can answer questions during a read-only consultation. Answer the comment with what you know, and say what you would need to know to be sure.",
  answered: "Answered its own question: nobody can reply during a consultation",
  declined: "Declined an approval: a consultation is read-only",
};

/**
 * One slug for models and specialists alike. AsideRuns gets it in the constructor and #start
 * writes it into the run, so both uses have to stay the same.
 */
const COMMENT_MODEL_BOT_SLUG = "comment-model-mention";
/**
 * 10 × 60,000 = 600,000 ms, which is ten minutes.
 */
const CONSULTATION_TIMEOUT_MS = 10 * 60_000;
/**
 * Used twice: AsideRuns gets it for interrupted runs, and #endWaitingReplies puts it on the
 * replies, so both tell the person the same.
 */
const INTERRUPTED = "Tarnwick closed before the model answered. Mention it again to retry.";
const CLOSING = "Tarnwick is closing. Mention the model again after it restarts.";
const MODEL_GONE = "That model is no longer available. Choose another model.";
const notStarted = (label: string) => `${label} could not answer the comment.`;

export type LocalConsultationsOptions = AsideServices & {
  controller: Pick<
    Controller,
    "comments" | "consultationReplies" | "database" | "notifyChanged" | "runMedia" | "threads"
  >;
  bus: RunBus;
  stages: StageEngine;
};

/**
 * Callers can't pass mentions themselves: comment() derives them from the consultant, after
 * checking that the one mentioned can be asked.
 */
export type AskingCommentInput = Omit<CreateCommentInput, "mentions"> & {
  mentionedModel?: { engineId: string; handle: string } | undefined;
  mentionedBot?: { slug: string } | undefined;
};

/** Who is asked, once it is sure that they can answer. */
type Consultant = {
  mention: CommentMention;
  engineId: string;
  model: string;
  handle: string;
  label: string;
  /**
   * Null for a plain model. #prompt picks the kind of prompt by this, so a specialist needs a
   * persona that is not null.
   */
  persona: string | null;
};

/** Has the models and specialists answer that the person mentions in comments. */
export class LocalConsultations {
  readonly #options: LocalConsultationsOptions;
  /**
   * Public because SideAnswers looks up and cancels runs through it.
   */
  readonly asides: AsideRuns;

  constructor(options: LocalConsultationsOptions) {
    this.#options = options;
    this.asides = new AsideRuns({
      ...options,
      botSlug: COMMENT_MODEL_BOT_SLUG,
      timeoutMs: CONSULTATION_TIMEOUT_MS,
      needsWords: true,
      texts: {
        interrupted: INTERRUPTED,
        engineExited: "The engine stopped before the model answered.",
        failed: "The model could not answer the comment.",
        timedOut: "The model took too long to answer. Mention it again to retry.",
      },
    });
  }

  /** Stores a comment, and begins the answer of whom it asks. Nothing is stored when they cannot be asked. */
  async comment({ mentionedModel, mentionedBot, ...input }: AskingCommentInput): Promise<{
    comment: LocalThreadComment;
    /**
     * Null when the comment asks nobody.
     */
    consultation: LocalThreadComment | null;
    created: boolean;
  }> {
    const { comments, consultationReplies, notifyChanged, threads } = this.#options.controller;
    const isAsking = mentionedModel || mentionedBot;
    // The archive is checked here just for comments that ask someone; a plain comment goes
    // straight on to comments.create.
    if (isAsking && threads.get(input.threadId).archivedAt)
      throw new CommentRefused("This thread is archived. Restore it to continue.");
    // Has to come before comments.create: both lookups throw CommentRefused, and a refusal must
    // leave no comment behind. If a model and a specialist are both given, the model is asked and
    // the specialist is ignored.
    const consultant = mentionedModel
      ? await this.#model(input.body, mentionedModel)
      : mentionedBot
        ? await this.#specialist(input, mentionedBot.slug)
        : null;
    const mentions = consultant ? [consultant.mention] : [];
    const { comment, created } = comments.create({ ...input, mentions });
    if (created) notifyChanged(comment.threadId);
    if (!consultant) return { comment, consultation: null, created };
    // The same comment posted again finds the reply it already has, so no second run is started
    // for it.
    const consultation =
      consultationReplies.consultationFor(comment.threadId, comment.id) ?? this.#start(comment, consultant);
    // Tells of the reply. The notification above went out before the reply was stored, and is
    // skipped when the comment isn't new.
    notifyChanged(comment.threadId);
    return { comment, consultation, created };
  }

  async #model(body: string, { engineId, handle }: { engineId: string; handle: string }): Promise<Consultant> {
    const model = modelOf(engineId);
    // The handle must belong to the chosen engine's model and must still stand in the text. If the
    // person picks a model and then deletes its mention before posting, the comment is refused
    // rather than answered by someone it no longer names.
    if (modelMentionHandle(model) !== handle || !parseMentionHandles(body).includes(handle))
      throw new CommentRefused("Choose the model again before posting this comment.");
    const gate = await this.#options.models.gate(engineId);
    if (!gate.ok) throw new CommentRefused(`That model is not ready on this Mac: ${gate.message}`);
    // The gate's option may have no label; the model's own name then stands in for it.
    const { label = model } = gate.option;
    return { mention: { kind: "model", engineId, handle }, engineId, model, handle, label, persona: null };
  }

  /**
   * Finds the specialist by slug and borrows an engine from the thread, as a specialist brings a
   * persona but no model. The mention therefore records the slug, while the run gets the thread's
   * engine.
   */
  async #specialist({ body, threadId }: AskingCommentInput, slug: string): Promise<Consultant> {
    const specialist = MENTIONABLE_SPECIALISTS.find((known) => known.slug === slug);
    if (!specialist || !parseMentionHandles(body).includes(specialist.handle))
      throw new CommentRefused("Choose the specialist again before posting this comment.");
    const { handle, name, persona } = specialist;
    // Undefined when the thread has no latest engine. There is no default to fall back on, so the
    // comment is refused with the advice to send a prompt first.
    const engineId = latestEngine(this.#options.controller.database, threadId)?.engineId;
    if (!engineId) throw new CommentRefused(`${name} answers on the thread's model. Send a prompt first.`);
    const gate = await this.#options.models.gate(engineId);
    if (!gate.ok)
      throw new CommentRefused(
        `${name} answers on the thread's model, which is not ready on this Mac: ${gate.message}`,
      );
    const mention = { kind: "specialist" as const, slug, handle };
    return { mention, engineId, model: modelOf(engineId), handle, label: name, persona };
  }

  /** Begins the reply, or stores why there is none. */
  #start(comment: LocalThreadComment, consultant: Consultant): LocalThreadComment | null {
    const { controller, log, runs } = this.#options;
    const { consultationReplies: replies } = controller;
    const { id, threadId, metadata } = comment;
    const { engineId, handle, label, model } = consultant;
    // The new run id is made here, before either record exists, so that the reply and the run can
    // both be stored under it. For the parent, a comment c2 written under c1 gives c1, while c1
    // itself, which has no parent, gives its own id. Replies thus hang on the first comment.
    const reply: Consultation = {
      runId: randomUUID(),
      threadId,
      triggerCommentId: id,
      parentCommentId: (metadata["parentCommentId"] as string | undefined) ?? id,
      engineId,
      handle,
      label,
    };
    // After closing has begun no run may start, so the reply is stored as already failed, with a
    // text that says when to ask again.
    if (this.asides.closed) return replies.insertConsultation(reply, "error", CLOSING);
    // Stored before the prompt is built and the run inserted, so that a failure in either has a
    // reply to be written into. Without an outcome the reply counts as waiting.
    const thinking = replies.insertConsultation(reply);
    try {
      const { prompt, place } = this.#prompt(comment, reply, consultant);
      const run = runs.insertAside({
        id: reply.runId,
        threadId,
        botSlug: COMMENT_MODEL_BOT_SLUG,
        prompt,
        engineId,
        model,
      });
      // The picture is passed as a function because reading it is asynchronous, while this method
      // returns the waiting reply without awaiting anything.
      const question = { run, opening: "reading the thread", attachments: () => this.#picturesOf(place) };
      this.asides.start(question, (end) => this.#finalize(run.id, end));
      return thinking;
    } catch (error) {
      // The comment is already stored by now, so the failure is told in the reply and not thrown
      // at the person who posted it.
      log(`Could not start consultation ${reply.runId}.`, error);
      const errorMessage = sentenceOf(error, notStarted(label));
      replies.finalizeConsultation(reply.runId, { outcome: "error", errorMessage });
      // Read again, because the reply held in `thinking` is from before the error was written.
      return replies.consultationFor(threadId, id);
    }
  }

  /** What the consultant is asked, and the place that the comment is about. */
  #prompt({ id, threadId, body, metadata }: LocalThreadComment, reply: Consultation, consultant: Consultant) {
    const { root, rootLocation, priorReplies } = this.#options.controller.consultationReplies.chain(
      threadId,
      reply.parentCommentId,
      id,
      reply.label,
    );
    // The comment's own place comes first, then that of the root comment. A reply without a
    // location, or with one that doesn't fit the schema, is thus taken to be about what the root
    // was pinned to.
    const place = CommentLocationSchema.safeParse(metadata["location"]).data ?? rootLocation;
    const passage = place && this.#passage(threadId, place);
    const asked = { comment: body, rootComment: root, priorReplies, passage };
    const { handle, persona } = consultant;
    const prompt =
      persona === null
        ? modelConsultationPrompt(asked)
        : botConsultationPrompt(asked, { persona, handle, pinnedAt: describeCommentLocation(rootLocation) });
    return { prompt, place };
  }

  /** The picture that was taken of what the comment is about. */
  async #picturesOf(place: CommentLocation | null): Promise<ModelAttachment[]> {
    const { runMedia } = this.#options.controller;
    // A picture exists just for a place in a preview that has a screenshot id. Other places, and a
    // screenshot that can't be found or read, give an empty list, and the question is asked
    // without a picture.
    const media = place?.kind === "preview" && place.screenshotId ? runMedia.get(place.screenshotId) : null;
    const bytes = media && (await runMedia.readBytes(media));
    if (!bytes) return [];
    const mediaType = media.contentType ?? "image/jpeg";
    const url = base64DataUrl(mediaType, bytes);
    return [{ filename: "commented-element.jpg", mediaType, byteSize: bytes.length, url }];
  }

  /** What the comment is about: words with the turn that they stand in, code, or an element. */
  #passage(threadId: string, place: CommentLocation): string {
    // Code and elements are quoted from the place itself; a message passage also needs the
    // thread's runs, to say which turn it stands in.
    if (place.kind !== "message") return quoteCommentedPlace(place);
    const { runId, role, selectedText } = place;
    const turns = this.#options.runs.listForThread(threadId);
    // Turns are counted from 1 for the model: index 2 is told as "turn 3". A run that isn't in the
    // list gives -1, which reads as "a turn of this thread", and `run` below is then undefined, so
    // nothing is said about it still running.
    const index = turns.findIndex((run) => run.id === runId);
    const turn = index < 0 ? "a turn of this thread" : `turn ${index + 1}`;
    const run = turns[index];
    const live =
      run && !hasEnded(run.status)
        ? "; that turn was still running when the comment was left, so its answer may be unfinished and is not in your history yet"
        : "";
    const part = role === "prompt" ? "prompt" : "answer";
    return `The comment is about this passage of the ${part} of ${turn} (run ${runId}${live}):\n${quoted(selectedText)}`;
  }

  /**
   * Given to AsideRuns by #start and called with how the run ended. It catches its own errors: a
   * reply that could not be written is logged, and #endWaitingReplies picks it up later if it is
   * still listed as waiting.
   */
  #finalize(runId: string, { status, event, finalMessage }: AsideEnd): void {
    const { controller, log } = this.#options;
    // The event is either a run event, which has a `kind` and must be turned into a failure first,
    // or a failure that already has a code and a message. Without an event no error message is
    // stored.
    const told = event && ("kind" in event ? failureToldBy(event) : event);
    try {
      controller.consultationReplies.finalizeConsultation(runId, {
        outcome: status,
        finalMessage,
        // What an engine does is no concern of who reads the reply.
        errorMessage: told && told.code !== "LOCAL_ENGINE_EXITED" ? told.message : null,
      });
    } catch (error) {
      log(`Could not record consultation ${runId}'s answer.`, error);
    }
  }

  /** Ends what the last controller left: its runs, and the replies that still wait for one. */
  async recover(): Promise<void> {
    // The order matters: #endWaitingReplies skips replies whose run has not ended, so the runs
    // must be ended before it looks.
    await this.asides.recover();
    this.#endWaitingReplies();
  }

  async close(): Promise<void> {
    // Same order as in recover, for the same reason: a reply whose run still counts as going would
    // be left waiting.
    await this.asides.close();
    this.#endWaitingReplies();
  }

  /**
   * Settles waiting replies from what is known of their runs. It can be called repeatedly, since
   * it works on what thinking() lists at that moment.
   */
  #endWaitingReplies(): void {
    const { bus, controller, log, runs } = this.#options;
    const { consultationReplies, notifyChanged } = controller;
    for (const { runId, threadId } of consultationReplies.thinking()) {
      const run = runs.find(runId);
      // A reply without a run goes on to be ended too. That happens when the controller stopped
      // after the reply was stored but before its run was.
      if (run && !hasEnded(run.status)) continue;
      // Inside the loop, so that one reply that can't be written doesn't keep the ones after it
      // waiting.
      try {
        const answer = run && finalMessage(bus, run);
        // An answer outweighs the run's status: a run that failed after its final message still
        // gives "done". Without an answer, a cancelled run gives "cancelled", and a failed or
        // missing one gives "error". An empty answer counts as none.
        const outcome = answer ? "done" : run?.status === "cancelled" ? "cancelled" : "error";
        consultationReplies.finalizeConsultation(runId, { outcome, finalMessage: answer, errorMessage: INTERRUPTED });
        notifyChanged(threadId);
      } catch (error) {
        log(`Could not end consultation ${runId}'s reply.`, error);
      }
    }
  }
}

/**
 * Turns a failure to resolve the engine id into a CommentRefused that the person can act on. Both
 * lookups above rely on this to refuse before anything is stored.
 */
function modelOf(engineId: string): string {
  try {
    return resolveLocalEngine(engineId).model;
  } catch {
    throw new CommentRefused(MODEL_GONE);
  }
}
