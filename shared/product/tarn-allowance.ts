/** Why a worker was stopped that nobody had asked to stop. */
export const TARN_ALLOWANCE_SPENT = "The allowance for all of Tarn's work in 24 hours is used up.";
