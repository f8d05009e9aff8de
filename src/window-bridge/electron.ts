import "#shared/schemas-without-evaluation.ts";

import { pageLink } from "#platform/electron/page.ts";
import { exposeBridge } from "./expose-bridge.ts";

exposeBridge(pageLink());
