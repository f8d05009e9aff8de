import { text } from "./texts.ts";

export const PRODUCT_HANDBOOK_TOPIC = "tarn-product";
export const PRODUCT_HANDBOOK_TRIGGER = text("product-handbook-trigger", { topic: PRODUCT_HANDBOOK_TOPIC });
