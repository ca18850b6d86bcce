import "@fontsource-variable/inter/index.css";
import "element-plus/es/components/base/style/css";
import "element-plus/theme-chalk/dark/css-vars.css";
import "./styles/tokens.css";
import "./styles/element.css";
import "./styles/base.css";
import "./styles/forced-colors.css";
import { createApp } from "vue";
import { connect } from "./api/call";
import App from "./App.vue";
import { briefDialogs } from "./forms/briefDialogs";
import { choiceFields } from "./forms/choiceFields";
import { ignoreComposingKeys } from "./forms/isComposing";
import { keepFocus } from "./forms/keepFocus";
import { router, toSignIn } from "./router";
import { session } from "./session/session";
import { language, preferredLanguage, useLanguage } from "./state/language";
import { reload } from "./state/parts";
import { forgetSecretFiles } from "./state/secretFiles";

forgetSecretFiles();
connect({
  language: () => language.value,
  project: () => session.project,
  user: () => session.me?.user ?? "",
  signedOut: toSignIn,
});

// The router asks for the session while the texts are on their way.
const app = createApp(App).use(router).mixin(choiceFields).mixin(briefDialogs);
// Without its texts there is nothing to show. The browser then says that the server can't be reached.
await useLanguage(preferredLanguage()).catch(reload);
app.mount("#app");
ignoreComposingKeys();
keepFocus();
