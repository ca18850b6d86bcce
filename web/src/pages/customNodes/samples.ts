import type { CustomNode } from "../../api/workflows/customNodes";
import { writeFields } from "../../workflow/customTypes";

// What a new custom node begins with. It works at once, and shows where the settings arrive.
export const samples: Record<string, string> = {
  js_vm: `// Gets the node's settings. What it returns is the node's output.
function main_handler(params) {
  console.log("Greeting", params.name);
  return { greeting: "Hello " + params.name };
}
`,
  python: `# Gets the node's settings. What it returns is the node's output.
def main_handler(params):
    print("Greeting", params["name"])
    return {"greeting": "Hello " + params["name"]}
`,
};
samples.javascript = samples.js_vm;

export const isSample = (code: string): boolean => !code.trim() || Object.values(samples).includes(code);

export const newCustomNode = (label: string): CustomNode => ({
  uid: "",
  name: "",
  description: "",
  icon: "",
  category: "custom",
  lang: "js_vm",
  code: samples.js_vm,
  parameters_schema: writeFields([{ key: "name", required: true, property: { type: "string", title: label } }]),
  parameters_default: JSON.stringify({ name: "Ada" }),
  output_schema: "",
  is_public: 0,
  doc_url: "",
});
