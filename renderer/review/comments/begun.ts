/** Comments that are being written, by conversation and file. Looking elsewhere meanwhile is no reason to lose one. */
import { createStore } from 'zustand/vanilla'
import { hookOf } from '#renderer/shell/stores/hook.ts'
import type { LineComment } from './types.ts'

const Begun = createStore(() => ({}) as Record<string, LineComment | null>)
const useBegun = hookOf(Begun)

const keyOf = (scope: string | null, path: string) => JSON.stringify([scope, path])

export const useBegunComment = (scope: string | null, path: string): LineComment | null =>
  useBegun((all) => all[keyOf(scope, path)] ?? null)

export const keepBegunComment = (scope: string, path: string, comment: LineComment | null): void =>
  Begun.setState({ [keyOf(scope, path)]: comment })
