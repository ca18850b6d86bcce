export function saveText(text: string, name: string) {
  const address = URL.createObjectURL(new Blob([text], { type: "application/json" }));
  saveAs(address, name);
  URL.revokeObjectURL(address);
}

// Lets the browser save what is at this address as a file.
export function saveAs(address: string, name: string) {
  const link = document.createElement("a");
  link.href = address;
  link.download = name;
  link.click();
}
