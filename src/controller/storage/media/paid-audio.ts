import type { Log } from "#lib/log.ts";
import type { ArtifactFiles } from "./artifact-files.ts";

/** Where a thread's speech and music are kept. They go with its copy of the project, which holds the videos. */
export const paidAudioFolder = (threadId: string) => `${threadId}/paid-audio`;

/** Speech and music as they were bought, so that nobody pays twice when their use breaks off. */
export class PaidAudio {
  readonly #files: ArtifactFiles;
  readonly #log: Log;

  constructor(files: ArtifactFiles, log: Log) {
    this.#files = files;
    this.#log = log;
  }

  read(key: string): Promise<Buffer | null> {
    return this.#files.read(key);
  }

  /** Whether it is kept. The audio can be used in either case. */
  async keep(key: string, bytes: Uint8Array): Promise<boolean> {
    try {
      await this.#files.put(key, bytes);
      return true;
    } catch (error) {
      this.#log("Could not keep speech or music of a video. Making it again will cost again.", error);
      return false;
    }
  }

  async forget(folder: string): Promise<void> {
    try {
      await this.#files.removeFolder(folder);
    } catch (error) {
      this.#log("Could not remove music of a video. Who asks for the same again gets the same again.", error);
    }
  }
}
