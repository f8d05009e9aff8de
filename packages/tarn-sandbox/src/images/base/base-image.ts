/** What containers of threads are made from, unless the project has an image of its own. */
export const L0_BASE_IMAGE = "tarn/ubuntu24-nix:base";
