import { labelled } from "../../state/formats";

// People know a task by the form. Its node may have another name.
export const titleOf = ({ name, formName }: { name: string; formName?: string }): string =>
  formName && formName !== name ? labelled(name, formName) : name;
