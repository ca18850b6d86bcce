// One of the buttons that a node puts below its message in a chat.
export interface ChatButton {
  name: string;
  key: string;
  type: string;
  value: string;
}

export const blankButton: ChatButton = { name: "", key: "", type: "site", value: "" };
