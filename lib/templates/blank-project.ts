/**
 * Supplies the fixed text from which a project without a template's code begins: an identifier, a
 * commit message and file contents keyed by name. Nothing is computed here. The AGENTS.md text
 * instructs a coding agent, so the tool names, the four section names and the file name in it have
 * to agree with what the application accepts. The sections tools, services, setup and apps are the
 * ones that the schema in apps-files.ts knows.
 */
export const BLANK_TEMPLATE = "blank";

/**
 * The message has the Conventional Commits form, a type, a colon and a summary.
 */
export const BLANK_PROJECT_COMMIT = "chore: initialize blank project";

/** The first files of a project without a template's code, by name. */
export const BLANK_PROJECT_FILES = {
  "README.md": `# New project

This project starts from zero. The first prompt chooses its technology stack.
`,
  "AGENTS.md": `# From-zero project

This project starts without an application framework or environment. The user's first prompt defines the stack.

For the first task:

- Use the requested stack's official generator instead of hand-written framework boilerplate.
- Save a complete, valid \`tarn.apps.yml\` with \`environment_config_save\`. It is this thread's environment config; a file of that name in the thread's copy does not change it.
- Put toolchain requirements in \`tools\`, backing containers in \`services\`, idempotent dependency, migration and seed commands in \`setup\`, and runnable processes with declared ports in \`apps\`.
- Apply it with \`sandbox_rerun_setup\`, or with \`sandbox_rebuild\` where the save says so: that starts the services, runs the setup and launches the apps. Inspect logs and health with \`sandbox_inspect\`, and iterate until the requested application runs. Then offer to make it the project's default with \`environment_config_promote\`.
- Bind servers to 0.0.0.0 and honour the declared \`PORT\`.
- Once the stack exists, replace this file with project-specific instructions.
`,
  ".gitignore": "# Add generated and local files as the project takes shape.\n",
} as const;
