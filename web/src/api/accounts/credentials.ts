import { call, read } from "../call";
import type { Page, Query } from "../page";

// An account at an outside service, whose secrets stay on the server.
export interface CredentialRow {
  id: number;
  name: string;
  desc: string;
  template: string;
  // The outside account that it is for: of a language model, the provider.
  others: string;
  default: boolean;
  updateAt: string;
}

export interface Credential {
  id: number;
  name: string;
  desc: string;
  template: string;
  default: boolean;
  parameters: Record<string, unknown> | null;
}

// Of these kinds, or of all when none is named.
export const listCredentials = (templates: string[]) => (query: Query) =>
  call<Page<CredentialRow>>("credential/list", { body: { ...query, templates } });
export const fetchCredential = (id: number) => call<Credential>("credential/get", { body: { id } });
export async function saveCredential(credential: Credential): Promise<number> {
  if (!credential.id) return call<number>("credential/create", { body: credential });
  await call("credential/modify", { body: credential });
  return credential.id;
}
export const deleteCredential = (id: number) => call("credential/delete", { body: { ids: [id] } });
// The server makes it the default of its kind, or no longer the default when it is.
export const toggleDefaultCredential = (id: number) => call("credential/modify_default", { body: { id } });
