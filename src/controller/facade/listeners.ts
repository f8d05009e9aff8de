import type { Summons } from "#lib/forum-agents/summons.ts";
import type { Log } from "#lib/log.ts";
import type { StoredPost } from "../storage/forum/forum.ts";

type Listener<Event extends unknown[]> = (...event: Event) => unknown;

/** The one listener of an event: a later listener takes the place of an earlier one. */
class ListenerSlot<Event extends unknown[]> {
  readonly #log: Log;
  #listener: Listener<Event> | null = null;

  constructor(log: Log) {
    this.#log = log;
  }

  set(listener: Listener<Event>): void {
    this.#listener = listener;
  }

  /**
   * Calls the listener at once and waits for it. Whatever fails in it is logged with the sentence `failure`
   * and never reaches the operation that tells of the event.
   */
  async tell(failure: string, ...event: Event): Promise<void> {
    try {
      await this.#listener?.(...event);
    } catch (error) {
      this.#log(failure, error);
    }
  }
}

/** A thread that is to get its copy, and the branch that it starts from. */
export type FirstCopy = { id: string; projectId: string; baseBranch: string | null };

/** What the run side hears of the controller's operations. */
export class Listeners {
  readonly #runAccepted: ListenerSlot<[threadId: string]>;
  readonly #threadChanged: ListenerSlot<[threadId: string]>;
  readonly #projectGranted: ListenerSlot<[projectId: string]>;
  readonly #projectRemoved: ListenerSlot<[projectId: string]>;
  readonly #beforeFirstCopy: ListenerSlot<[thread: FirstCopy]>;
  readonly #forumStored: ListenerSlot<[post: StoredPost]>;
  readonly #forumPosted: ListenerSlot<[topicId: string, summons: Summons]>;
  readonly #tarnPosted: ListenerSlot<[]>;

  constructor(log: Log) {
    this.#runAccepted = new ListenerSlot(log);
    this.#threadChanged = new ListenerSlot(log);
    this.#projectGranted = new ListenerSlot(log);
    this.#projectRemoved = new ListenerSlot(log);
    this.#beforeFirstCopy = new ListenerSlot(log);
    this.#forumStored = new ListenerSlot(log);
    this.#forumPosted = new ListenerSlot(log);
    this.#tarnPosted = new ListenerSlot(log);
  }

  onRunAccepted(listener: Listener<[threadId: string]>): void {
    this.#runAccepted.set(listener);
  }

  /** Tells that a run was accepted and its acceptance is stored. */
  notifyAccepted(threadId: string): void {
    void this.#runAccepted.tell("Starting an accepted run failed.", threadId);
  }

  onThreadChanged(listener: Listener<[threadId: string]>): void {
    this.#threadChanged.set(listener);
  }

  /** Tells that a thread changed in a way that its lists show. */
  notifyChanged(threadId: string): void {
    void this.#threadChanged.tell("Announcing a thread change failed.", threadId);
  }

  onProjectGranted(listener: Listener<[projectId: string]>): void {
    this.#projectGranted.set(listener);
  }

  /** Tells that a project has a folder, another one, or other repositories in it. `failure` is what a failure is logged as. */
  notifyGranted(projectId: string, failure: string): void {
    void this.#projectGranted.tell(failure, projectId);
  }

  onProjectRemoved(listener: Listener<[projectId: string]>): void {
    this.#projectRemoved.set(listener);
  }

  /** Tells that a project's folder is no longer ours to read. */
  notifyRemoved(projectId: string): void {
    void this.#projectRemoved.tell("Announcing a removed folder failed.", projectId);
  }

  /** Sets who is waited for before a thread's first copy is made. */
  onBeforeFirstCopy(listener: Listener<[thread: FirstCopy]>): void {
    this.#beforeFirstCopy.set(listener);
  }

  notifyBeforeFirstCopy(thread: FirstCopy): Promise<void> {
    return this.#beforeFirstCopy.tell("Fetching before a thread's first copy failed.", thread);
  }

  onForumStored(listener: Listener<[post: StoredPost]>): void {
    this.#forumStored.set(listener);
  }

  /** Tells of a new post in the forum, whoever wrote it. */
  notifyForumStored(post: StoredPost): void {
    void this.#forumStored.tell("Telling of a forum post failed.", post);
  }

  onForumPosted(listener: Listener<[topicId: string, summons: Summons]>): void {
    this.#forumPosted.set(listener);
  }

  /** Tells that specialists' turns in a topic may begin, or that a limit stopped one. */
  notifyForumPosted(topicId: string, summons: Summons): void {
    void this.#forumPosted.tell("Starting a forum turn failed.", topicId, summons);
  }

  onTarnPosted(listener: Listener<[]>): void {
    this.#tarnPosted.set(listener);
  }

  /** Tells that turns of the application's own agent may begin. */
  notifyTarnPosted(): void {
    void this.#tarnPosted.tell("Starting a turn of Tarn failed.");
  }
}
