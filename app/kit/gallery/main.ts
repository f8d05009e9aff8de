/*
 * Mounts the gallery component as a Vue application of its own on `#gallery`.
 */
import { createApp } from "vue";
import "../styles.css";
import Gallery from "./gallery.vue";

createApp(Gallery).mount("#gallery");
