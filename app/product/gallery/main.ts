/*
 * Mounts the gallery on `#gallery`, with Pinia installed before any component runs.
 */
import { createPinia } from "pinia";
import { createApp } from "vue";
import "#kit/styles.css";
import Gallery from "./gallery.vue";

createApp(Gallery).use(createPinia()).mount("#gallery");
