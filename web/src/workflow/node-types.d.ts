declare module "virtual:node-types" {
  import type { Component } from "vue";
  import type { NodeType } from "./nodeTypes";

  export const types: NodeType[];
  export const icons: Record<string, Component>;
}
