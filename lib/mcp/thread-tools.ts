/** The tools of a turn in which the application's own agent leads other threads. */
export const LOCAL_TARN_TOOLS = [
  "tarn_overview",
  "tarn_read_conversation",
  "tarn_start_thread",
  "tarn_read_thread",
  "tarn_message_thread",
  "tarn_stop_thread",
  "tarn_review_thread",
  "tarn_reply",
] as const;

/** What every run can do with its thread. */
export const LOCAL_THREAD_TOOLS = [
  "thread_get_info",
  "save_thread_recap",
  "set_thread_title",
  "view_attachment",
  "history_search",
  "history_read",
  "wiki_list_spaces",
  "wiki_search",
  "wiki_read_page",
  "wiki_update_page",
  "wiki_move_page",
  "wiki_archive_page",
  "create_web_artifact",
  "publish_web_artifact",
  "get_web_artifact",
  "load_guidance",
  "wireframe_vocabulary",
  "video_kit",
  "video_narrate",
  "video_music",
  "video_song",
  "thread_wakeup",
  "thread_schedule",
] as const;

/** For a thread that has a standing goal. */
export const LOCAL_GOAL_TOOLS = ["get_goal", "report_goal_progress", "set_goal_criteria", "summarize_goal"] as const;

/** What only a thread's own runs may do. */
export const ASIDE_WITHHELD_TOOLS: readonly string[] = [
  "save_thread_recap",
  "set_thread_title",
  "thread_wakeup",
  "thread_schedule",
];

export const LOCAL_CONTEXTUAL_ASK_TOOLS = ["send_to_main_thread"] as const;
export const LOCAL_DELIVERY_TOOLS = ["thread_commit", "thread_push_branch", "thread_open_pr"] as const;
export const LOCAL_SKILL_TOOLS = ["skill_search", "skill", "skill_read"] as const;
export const LOCAL_FORUM_SPECIALIST_TOOLS = ["forum_reply", "forum_read_topic", "forum_attach_file"] as const;
export const LOCAL_FORUM_TOOLS = ["forum_create_topic", "forum_read_topic", "forum_attach_file"] as const;
export const LOCAL_GITHUB_TOOLS = [
  "github_get_pr",
  "github_get_pr_checks",
  "github_get_check_failures",
  "github_read_job_log",
  "github_reply_review",
  "github_resolve_review_thread",
] as const;

/** What a run can do with its sandbox, its environment and the delivery of its work. */
export const LOCAL_APP_TOOLS = [
  "sandbox_inspect",
  "sandbox_control_app",
  "sandbox_secret_promote",
  "sandbox_control_service",
  "sandbox_rerun_setup",
  "sandbox_setup_target",
  "sandbox_restart",
  "sandbox_rebuild",
  "environment_config_get",
  "environment_config_save",
  "environment_config_promote",
  "environment_config_discard",
  ...LOCAL_DELIVERY_TOOLS,
] as const;

export type ThreadToolName = (
  | typeof LOCAL_TARN_TOOLS
  | typeof LOCAL_THREAD_TOOLS
  | typeof LOCAL_GOAL_TOOLS
  | typeof LOCAL_CONTEXTUAL_ASK_TOOLS
  | typeof LOCAL_APP_TOOLS
  | typeof LOCAL_SKILL_TOOLS
  | typeof LOCAL_FORUM_SPECIALIST_TOOLS
  | typeof LOCAL_FORUM_TOOLS
  | typeof LOCAL_GITHUB_TOOLS
)[number];
