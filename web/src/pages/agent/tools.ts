// The tools that every new card has, by the server's keys.
export const builtinTools = [
  "read",
  "write",
  "edit",
  "bash",
  "web_search",
  "search_knowledge",
  "use_mcp_tool",
  "ask_followup_question",
];
