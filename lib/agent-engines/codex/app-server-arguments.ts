// Codex refuses to start with a feature that it does not know, so none of them stays on unnoticed.
const DISABLED_FEATURES = [
  "apps",
  "browser_use",
  "computer_use",
  "goals",
  "hooks",
  "image_generation",
  "in_app_browser",
  "memories",
  "multi_agent",
  "multi_agent_v2",
  "plugins",
  "plugin_sharing",
  "shell_tool",
  "skill_search",
  "unified_exec",
  "view_image",
  "workspace_dependencies",
];

const SETTINGS = [
  "mcp_servers={}",
  "tools.web_search=false",
  'web_search="disabled"',
  "project_doc_max_bytes=0",
  "project_doc_fallback_filenames=[]",
  "agents.enabled=false",
  "skills.include_instructions=false",
  "skills.bundled.enabled=false",
  // They describe Codex's own read-only sandbox as if it held for the whole run.
  "include_permissions_instructions=false",
];

/**
 * Starts the App Server for a turn in which the model has no tools but those that we offer. `webSearch` adds Codex's
 * own search of the web.
 */
export function buildCodexAppServerArgs({ webSearch = false } = {}): string[] {
  // The last word on a setting counts.
  const settings = webSearch ? [...SETTINGS, 'web_search="live"'] : SETTINGS;
  return [
    "app-server",
    "--stdio",
    ...DISABLED_FEATURES.flatMap((feature) => ["--disable", feature]),
    ...settings.flatMap((setting) => ["-c", setting]),
  ];
}
