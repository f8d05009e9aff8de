export const BLANK_TEMPLATE = "blank";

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
- Save a complete, valid \`tarn.apps.yml\` at the project root. On this edition it is the project's environment config and belongs with its files.
- Put toolchain requirements in \`tools\`, backing containers in \`services\`, idempotent dependency, migration and seed commands in \`setup\`, and runnable processes with declared ports in \`apps\`.
- Start each app with \`sandbox_control_app\` and each service with \`sandbox_control_service\`: a start reads the file again, installs its tools and runs its setup. Inspect logs and health with \`sandbox_inspect\`, and iterate until the requested application runs.
- Bind servers to 0.0.0.0 and honour the declared \`PORT\`.
- Once the stack exists, replace this file with project-specific instructions.
`,
  ".gitignore": "# Add generated and local files as the project takes shape.\n",
} as const;
