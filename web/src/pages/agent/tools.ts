// The tools that every new card has, by the server's keys. Any agent may ask back where somebody is there to answer.
export const builtinTools = ["read", "write", "edit", "bash", "web_search", "search_knowledge", "use_mcp_tool"];
