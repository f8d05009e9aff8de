/** Main sends it to the pages before it ends, which closes none of them: what they hold back is then stored at once. */
export const STORE_EVENT = "tarn-local:store";
