const NAME = "Tarn";
const EMAIL = "tarn@tarnwick.invalid";

/** The environment in which git commits in Tarn's name: what no person wrote. */
export const AS_TARN = {
  GIT_AUTHOR_NAME: NAME,
  GIT_AUTHOR_EMAIL: EMAIL,
  GIT_COMMITTER_NAME: NAME,
  GIT_COMMITTER_EMAIL: EMAIL,
};
