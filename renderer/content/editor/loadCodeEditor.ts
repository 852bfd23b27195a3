/** The editor is large. It is fetched with the first file or diff that is opened, and costs the start nothing. */
import type * as codeView from './codeView.ts'

type CodeEditor = typeof codeView

let coming: Promise<CodeEditor> | null = null

/** Fails when it can't be fetched; asked again, it tries again. */
export function loadCodeEditor(): Promise<CodeEditor> {
  coming ??= import('./codeView.ts').catch((error: unknown) => {
    coming = null
    throw error
  })
  return coming
}
