// The files that somebody has chosen in an input, which is emptied: else the same file couldn't be chosen again.
export function chosenFiles(event: Event): File[] {
  const input = event.target as HTMLInputElement;
  const files = [...(input.files ?? [])];
  input.value = "";
  return files;
}
