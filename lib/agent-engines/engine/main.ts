// Starts an engine process. Everything else is loaded from here, so that what was compiled once need not be again.
import { enableCompileCache } from "node:module";
import { join } from "node:path";

const scratch = process.env["TARN_ENGINE_SCRATCH_DIR"];
if (scratch) enableCompileCache(join(scratch, "compiled"));
import("./run-process.ts");
