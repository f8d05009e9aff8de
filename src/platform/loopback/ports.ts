import { Emitter } from "#shared/emitter.ts";
import type { PagePort } from "../page.ts";

/** The way to the other end of a channel. */
export type FarEnd = { message(value: unknown): void; close(): void };

const CLOSED = Symbol("closed");

/** One end of a channel. What arrives waits until `start`; the other end's close is told after its last message. */
export class PortEnd implements PagePort {
  readonly #far: FarEnd;
  /** The link that this end was handed to: it reads in place of the listeners. */
  #carrier: FarEnd | null = null;
  readonly #arrived: unknown[] = [];
  #started = false;
  #open = true;
  /** The other end closed, and whoever listens late must hear of it all the same. */
  #ended = false;
  readonly #messages = new Emitter<[message: unknown]>();
  readonly #closed = new Emitter<[]>();

  constructor(far: FarEnd) {
    this.#far = far;
  }

  post(message: unknown): void {
    this.pass(message);
  }

  /** Posts what is surely a copy already. */
  pass(message: unknown): void {
    if (this.#open) this.#far.message(message);
  }

  start(): void {
    if (this.#started) return;
    this.#started = true;
    for (const _ of this.#arrived) queueMicrotask(() => this.#next());
  }

  close(): void {
    if (!this.#open) return;
    this.#open = false;
    this.#far.close();
    this.#carrier?.close();
  }

  onMessage(listener: (message: unknown) => void): void {
    this.#messages.on(listener);
  }

  onClose(listener: () => void): void {
    if (this.#ended) queueMicrotask(listener);
    else this.#closed.on(listener);
  }

  /** Hands this end to a link. Its former owner can still close it, and still hears when the channel ends. */
  carry(carrier: FarEnd): void {
    if (this.#carrier) throw new TypeError("This port was handed over before.");
    // Closed while its message was on the way: whoever gets it must hear of that too.
    if (!this.#open) return carrier.close();
    this.#carrier = carrier;
    this.start();
  }

  /** A message from the other end. */
  arrive(message: unknown): void {
    if (!this.#open) return;
    this.#arrived.push(message);
    // A close that no message stands before needs no reader.
    if (this.#started || (message === CLOSED && this.#arrived.length === 1)) this.#next();
  }

  /** The other end closed, or the link to it broke. */
  end(): void {
    this.arrive(CLOSED);
  }

  /** The link that carries this end lost the far side of it. */
  dropped(): void {
    if (!this.#open) return;
    this.#far.close();
    this.#tellClose();
  }

  #tellClose(): void {
    this.#open = false;
    this.#ended = true;
    this.#closed.tell();
  }

  #next(): void {
    if (!this.#open || this.#arrived.length === 0) return;
    const message = this.#arrived.shift();
    if (message === CLOSED) {
      this.#carrier?.close();
      this.#tellClose();
    } else if (this.#carrier) {
      this.#passOn(message, this.#carrier);
    } else {
      this.#messages.tell(message);
    }
  }

  /** A link may lack the means for what another one brought. Nobody must miss a message without hearing of it. */
  #passOn(message: unknown, carrier: FarEnd): void {
    try {
      carrier.message(message);
    } catch (error) {
      console.error("A message could not be passed on, so its channel ends.", error);
      this.dropped();
      carrier.close();
    }
  }
}

/** An end inside this process. It copies what it posts, as a port of the desktop shell does. */
class LocalPort extends PortEnd {
  override post(message: unknown): void {
    this.pass(structuredClone(message));
  }
}

/** Two connected ends inside this process. */
export function createChannel(): [PortEnd, PortEnd] {
  const reach = (end: () => PortEnd): FarEnd => ({
    message: (value) => queueMicrotask(() => end().arrive(value)),
    close: () => queueMicrotask(() => end().end()),
  });
  const first: PortEnd = new LocalPort(reach(() => second));
  const second: PortEnd = new LocalPort(reach(() => first));
  return [first, second];
}

/** What a link that carries values only says about a port. */
export type PortTraffic = { port: number; message: unknown } | { port: number; closed: true };

/** The ports of one link to another process or page, by numbers that the side which hands them over gives. */
export class PortLink {
  readonly #send: (traffic: PortTraffic) => void;
  readonly #ports = new Map<number, FarEnd>();
  #lastNumber = 0;

  constructor(send: (traffic: PortTraffic) => void) {
    this.#send = send;
  }

  /** Hands ports over with the message that `announce` sends. When it throws, the ports stay with their owner. */
  hand(ports: readonly PagePort[], announce: (numbers: number[]) => void): void {
    const ends = ports.map((port) => {
      if (port instanceof PortEnd) return port;
      throw new TypeError("Only a port of this platform can be handed over.");
    });
    const numbers = ends.map(() => ++this.#lastNumber);
    announce(numbers);
    ends.forEach((end, index) => {
      const number = numbers[index]!;
      this.#ports.set(number, { message: (value) => end.pass(value), close: () => end.dropped() });
      end.carry(this.#far(number));
    });
  }

  /** This side's end of a port that the other side handed over. */
  take(number: number): PortEnd {
    const end = new PortEnd(this.#far(number));
    this.#ports.set(number, { message: (value) => end.arrive(value), close: () => end.end() });
    return end;
  }

  receive(traffic: PortTraffic): void {
    const port = this.#ports.get(traffic.port);
    if (!port) return;
    if ("closed" in traffic) {
      this.#ports.delete(traffic.port);
      port.close();
    } else {
      port.message(traffic.message);
    }
  }

  /** The link is gone: every port on it ends. */
  closeAll(): void {
    const ports = [...this.#ports.values()];
    this.#ports.clear();
    for (const port of ports) port.close();
  }

  #far(number: number): FarEnd {
    return {
      message: (message) => this.#send({ port: number, message }),
      close: () => {
        if (this.#ports.delete(number)) this.#send({ port: number, closed: true });
      },
    };
  }
}
