// Lets the browser save what is at this address as a file.
export function saveAs(address: string, name: string) {
  const link = document.createElement("a");
  link.href = address;
  link.download = name;
  link.click();
}
