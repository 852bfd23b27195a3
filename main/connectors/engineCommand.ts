/**
 * A sign-in that one of the Engine's own commands carries out. It runs in a terminal of its own, names the page where the
 * person signs in, and ends when they have.
 */
import { stripVTControlCharacters } from 'node:util'
import type { SignInFlowState } from '#core/records/connectors.ts'
import { engineChildEnv } from '#main/engine/childEnvironment.ts'
import { locateEngineExecutable } from '#main/engine/executable.ts'
import type { EngineNeeds } from '#main/engine/needs.ts'
import { loadPty } from '#main/run/pty.ts'
import type { PtyProgram } from '#main/run/ptyProgram.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { EngineCalls } from './engineCalls.ts'

export interface EngineCommandNeeds
  extends Pick<EngineNeeds, 'clock' | 'environment' | 'build' | 'services'>,
    Pick<EngineCalls, 'callEngineJson'> {
  /** The person's home folder. */
  home: string
  load?: typeof loadPty
}

export interface EngineCommand {
  words: string[]
  /** Finds the link in what it prints. */
  link: RegExp
  /** For the link. The person may take as long as the command lets them. */
  limitMs: number
  /** Its name in the log. */
  label: string
}

export interface SignInFlow {
  state: SignInFlowState
  program: PtyProgram | null
  /** It was given up: what it still says counts for nothing. */
  isOver: boolean
  /** The person has signed in, and only the Engine is still to hear of it. */
  isSignedIn: boolean
}

/** So wide that no link is ever cut. */
const size = { cols: 4096, rows: 24 }
const mostOutput = 65_536
const reloadMs = 10_000

export const newFlow = (): SignInFlow => ({
  ...{ state: { state: 'waiting', url: null }, program: null, isOver: false, isSignedIn: false },
})

export function stopCliFlow(flow: SignInFlow) {
  if (flow.state.state !== 'waiting' || flow.isSignedIn) return
  flow.isOver = true
  flow.state = { state: 'idle' }
  flow.program?.kill()
}

export function createEngineCommands(needs: EngineCommandNeeds) {
  const { clock, environment, build, services, home, callEngineJson, load = loadPty } = needs

  /** The Engine that runs learns of the sign-in. One that isn't there reads it when it starts. */
  async function reloadEngineConfig(engine: WindowContext['engine']) {
    if (!engine?.connection()) return true
    try {
      await callEngineJson({ engine }, 'POST', '/v1/config/reload', { body: {}, limitMs: reloadMs })
      return true
    } catch (error) {
      services.logError('sign-in reload', error)
      return false
    }
  }

  async function begin(window: WindowContext, flow: SignInFlow, { words, label }: EngineCommand) {
    const { engine, folder } = window
    const [located, start] = await Promise.all([locateEngineExecutable(environment, build), load()])
    const isSame = !window.window.closed && window.engine === engine && window.folder === folder
    if (flow.isOver || !isSame || 'error' in located) return null
    const given = { TERM: 'xterm-256color', ...engineChildEnv(needs) }
    try {
      return start(located.path, words, { folder: folder ?? home, environment: given, size })
    } catch (error) {
      services.logError(`${label} spawn`, error)
      return null
    }
  }

  /** Answers once there is a link, or it has ended without one. `flow` then tells how it goes on. */
  async function runEngineCliFlow(window: WindowContext, flow: SignInFlow, command: EngineCommand) {
    const { link, limitMs, label } = command
    const { engine } = window
    const program = await begin(window, flow, command).catch((error) => services.logError(`${label} spawn`, error))
    if (!program) {
      if (!flow.isOver) flow.state = { state: 'failed' }
      return flow.state
    }
    flow.program = program
    const off = window.window.onClosed(() => stopCliFlow(flow))
    return new Promise<SignInFlowState>((done) => {
      let output: string | null = ''
      const tooLate = clock.after(limitMs, () => {
        output = null
        stopCliFlow(flow)
        flow.state = { state: 'failed' }
        done(flow.state)
      })
      program.onOutput((text) => {
        if (output === null || flow.isOver) return
        output = (output + text).slice(-mostOutput)
        const url = link.exec(stripVTControlCharacters(output))?.[1]
        if (!url) return
        output = null
        tooLate()
        flow.state = { state: 'waiting', url }
        done(flow.state)
      })
      program.onExit(async (code) => {
        tooLate()
        off()
        flow.program = null
        if (!flow.isOver) {
          flow.isSignedIn = code === 0
          if (code !== 0) services.logError(label, new Error(`exit ${code}`))
          const isDone = code === 0 && (await reloadEngineConfig(engine))
          flow.state = { state: isDone ? 'connected' : 'failed' }
        }
        done(flow.state)
      })
    })
  }

  return { runEngineCliFlow }
}
