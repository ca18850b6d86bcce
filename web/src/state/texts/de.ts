// All files of this language as one download.
export default import.meta.glob<string>("../../../../src/config/locales/de/*.ini", {
  query: "?raw",
  import: "default",
  eager: true,
});
