/** Families of models that take images, for models of which nobody says so. */
const VISION_MODEL_RE =
  /(?<![a-z])(claude|gpt-4o|gpt-4\.1|gpt-4-turbo|gpt-5|o1|o3|o4|gemini|llava|pixtral|qwen.*-vl|llama-?3\.2-vision)/i;

/** Whether a model takes images. */
export function resolveVisionCapability(
  metadata: { capabilities?: { input?: { image?: boolean | undefined } | undefined } | undefined } | null | undefined,
  modelId: string,
): boolean {
  return metadata?.capabilities?.input?.image ?? VISION_MODEL_RE.test(modelId);
}
