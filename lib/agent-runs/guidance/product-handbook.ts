import { MAX_RUN_ATTACHMENT_BYTES, MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import { SANDBOX_BUILD_LIFECYCLE_GUIDANCE } from "./environment.ts";
import { text } from "./texts.ts";

export const PRODUCT_HANDBOOK_TOPIC = "tarn-product";
export const PRODUCT_HANDBOOK_TRIGGER = text("product-handbook-trigger", { topic: PRODUCT_HANDBOOK_TOPIC });
export const PRODUCT_HANDBOOK_GUIDE = text("product-handbook", {
  max_files: MAX_RUN_ATTACHMENTS,
  max_size: MAX_RUN_ATTACHMENT_BYTES / 1_024 ** 2,
  builds: SANDBOX_BUILD_LIFECYCLE_GUIDANCE,
});
