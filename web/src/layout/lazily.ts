import { defineAsyncComponent, h, type Component } from "vue";
import { t } from "../state/language";
import { loadPart } from "../state/parts";

const NotLoaded = () => h("p", { class: "soft small" }, t("error.part_missing"));

// A component whose script comes only when a page shows it.
export const lazily = <Kind extends Component>(load: () => Promise<{ default: Kind }>): Kind =>
  defineAsyncComponent<Kind>({ loader: () => loadPart(load), errorComponent: NotLoaded });
