/** The tones in which every screen states where something stands. */
export type Tone = "attention" | "danger" | "active" | "review" | "success" | "research" | "neutral";

type Roles = {
  /** Text on the page. */
  text: string;
  /** Text on a tinted ground. */
  textOnFill: string;
  /** The fill of a mark. */
  dot: string;
  /** A tinted ground with its text. */
  soft: string;
  border: string;
};

/** The style roles of each tone as utilities. */
export const statusTones: Record<Tone, Roles> = {
  attention: {
    text: "text-attention",
    textOnFill: "text-attention",
    dot: "bg-attention-mark",
    soft: "bg-attention-soft text-attention",
    border: "border-attention-mark",
  },
  danger: {
    text: "text-danger",
    textOnFill: "text-danger",
    dot: "bg-danger-mark",
    soft: "bg-danger-soft text-danger",
    border: "border-danger-mark",
  },
  active: {
    text: "text-active",
    textOnFill: "text-active",
    dot: "bg-active-mark",
    soft: "bg-active-soft text-active",
    border: "border-active-mark",
  },
  review: {
    text: "text-review",
    textOnFill: "text-review",
    dot: "bg-review-mark",
    soft: "bg-review-soft text-review",
    border: "border-review-mark",
  },
  success: {
    text: "text-success",
    textOnFill: "text-success",
    dot: "bg-success-mark",
    soft: "bg-success-soft text-success",
    border: "border-success-mark",
  },
  research: {
    text: "text-research",
    textOnFill: "text-research",
    dot: "bg-research-mark",
    soft: "bg-research-soft text-research",
    border: "border-research-mark",
  },
  neutral: {
    text: "text-neutral",
    textOnFill: "text-neutral",
    dot: "bg-neutral-mark",
    soft: "bg-neutral-soft text-neutral",
    border: "border-neutral-mark",
  },
};

/** The tone of the word beside a mark: coloured only while something is still to happen. */
export function wordTone(tone: Tone): Tone {
  return tone === "attention" || tone === "danger" || tone === "active" ? tone : "neutral";
}
