import type { InjectionKey, Ref } from "vue";

/** Whether the page around a dialog is on screen. A dialog lies over the whole window, so it has to go with its page. */
export const pageShownKey: InjectionKey<Readonly<Ref<boolean>>> = Symbol("tarn.page-shown");
