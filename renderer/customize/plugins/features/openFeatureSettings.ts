/*
 * Finds the place where a feature is set up by looking for words in its id. The settings table is
 * tried first, then the pages of Customize, and what matches neither ends at the plugins row of
 * the general settings.
 */
import type { CustomizePage } from '#renderer/foundation/routes/routes.ts'
import { openSettings, type SettingsTarget } from '#renderer/foundation/routes/navigation.ts'
import { showCustomizePage } from '#renderer/shell/stores/customize.ts'

const general = (row: string): SettingsTarget => ({ page: 'general', row })

/** The first whose words occur in the id. */
const settings: readonly [words: RegExp, target: SettingsTarget][] = [
  [/computer/, 'computer'],
  [/browser|chrome/, 'browser'],
  [/sandbox/, general('sandbox')],
  [/shell|bash|terminal/, general('allow_shell')],
  [/guardian|approval|permission/, general('permission_posture')],
  [/voice|tts|speech/, general('tts_voice')],
  [/compact/, general('auto_compact')],
  [/update/, { page: 'application', row: 'updates' }],
  [/cloud|environment/, 'environments'],
]
/**
 * Reached only if no settings row matched, so an id such as "mcp-update" goes to the updates and
 * not to the connectors. "agents" must be the whole id, while "model" may stand anywhere in it.
 */
const pages: readonly [words: RegExp, page: CustomizePage][] = [
  [/^agents$|model/, 'models'],
  [/skill/, 'skills'],
  [/mcp|connector/, 'connectors'],
  [/hook/, 'hooks'],
]

/** Leads to where a feature is set up that has no settings of its own here. */
export function openFeatureSettings(id: string): void {
  const isMeant = ([words]: readonly [RegExp, unknown]) => words.test(id.toLowerCase())
  const target = settings.find(isMeant)
  const page = target ? undefined : pages.find(isMeant)
  if (page) showCustomizePage(page[1])
  else openSettings(target?.[1] ?? general('plugins'))
}
