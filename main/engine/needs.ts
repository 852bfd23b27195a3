/** What Engines need of the rest of the host, as one record: the real things at work, others in tests. */
import { randomBytes } from 'node:crypto'
import { type Clock, systemClock } from '#core/clock.ts'
import { createProcesses, type Processes } from '#main/run/processes.ts'
import { type Environment, startProgram } from '#main/run/run.ts'
import type { Redaction } from '#main/secrets/redaction.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import type { Build } from './executable.ts'
import { describeFailure, type Fetch } from './handshake.ts'
import { oneAfterAnother, type Send, sendToEngine } from './send.ts'

export interface EngineNeeds {
  clock: Clock
  fetch: Fetch
  /** The host's own short questions to an Engine. */
  send: Send
  random(bytes: number): Uint8Array
  /** The host's own environment. */
  environment: Environment
  /** The user-data folder. */
  userData: string
  build: Build
  processes: Processes
  startProgram: typeof startProgram
  texts: Pick<HostTexts, 'hostTranslate'>
  secrets: Pick<Redaction, 'registerSecret' | 'forgetSecret' | 'shortenHomePath'>
  services: EngineServices
}

/** Other services that have a word in an Engine's life. */
export interface EngineServices {
  noteProblem(kind: string, detail: string): void
  reportProblem(source: 'engine', kind: string, detail: string, limit: number): void
  logError(context: string, error: unknown): void
  /** Says something that the person may not miss; the text is made when its language is known. */
  tellPerson(text: () => { message: string; detail: string }): void
  /** Looks through a runtime folder for conversations that can't be read any more. */
  scanUnreadableSessions(runtimeFolder: string): void
  /** Variables for the Engine, each service's in its turn: a later one wins. */
  engineEnvironment: (() => Environment)[]
  /** An Engine that a killed host has left shows this one to use the person's screen. */
  acceptComputerUseKey(key: string): void
  /** The key by which an Engine knows the owner of its folder's browser tools; null without such tools. */
  loadBrowserIdentity(key: string, saved: string | null): BrowserIdentity | null
  makeBrowserRegistration(folder: string, baseUrl: string, identity: BrowserIdentity): BrowserRegistration
}

export interface BrowserIdentity {
  /** The private key as it is kept in the Engine's record. */
  saved: string
  publicKey: string
}

export interface BrowserRegistration {
  url: string
  bearer: string
  signature: string
}

/** Services that aren't there yet: nothing is reported, nothing is added. */
export const noEngineServices: EngineServices = {
  noteProblem: () => {},
  reportProblem: () => {},
  logError: (context, error) => console.error(`[ridavuz] ${context}: ${describeFailure(error)}`),
  tellPerson: () => {},
  scanUnreadableSessions: () => {},
  engineEnvironment: [],
  acceptComputerUseKey: () => {},
  loadBrowserIdentity: () => null,
  makeBrowserRegistration: () => ({ url: '', bearer: '', signature: '' }),
}

/** The real clock, network and processes around what only the start of the host knows. */
export const systemEngineNeeds = (
  given: Pick<EngineNeeds, 'userData' | 'build' | 'texts' | 'secrets'> & Partial<EngineNeeds>,
): EngineNeeds => ({
  clock: systemClock,
  fetch: globalThis.fetch,
  send: oneAfterAnother(sendToEngine, systemClock),
  random: randomBytes,
  environment: process.env,
  processes: createProcesses({ clock: systemClock }),
  startProgram,
  services: noEngineServices,
  ...given,
})
