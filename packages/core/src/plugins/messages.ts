/**
 * What a page and a plugin's interface say to each other, as messages between the page and its frame:
 *
 * 1. The page makes a frame and binds it. Then it sends `plugin-init`, and again whenever theme or language change, or
 *    another frame of the plugin has changed what it keeps.
 * 2. The frame loads the plugin's script, draws, and says `plugin-ready`; or `plugin-error`, after which nobody hears it.
 * 3. From then on it tells its height, and asks for what it may not do itself.
 */
import { utf8Length } from '#core/web.ts'
import type { PluginRouteAnswer, PluginRouteRequest } from './records.ts'
import type { PluginSlot } from './slots.ts'

/** What a plugin is told about where it is shown. */
export interface PluginFrameContext {
  /** The Engine is there. */
  connected: boolean
  workspace: { path: string | null; name: string | null }
  conversation: { id: string; title?: string; cwd?: string; model?: string } | null
}

export type PluginSettings = Readonly<Record<string, unknown>>

export interface PluginSettingsSnapshot {
  value: PluginSettings
  writable: boolean
  /** So many of the frame's own changes were heard when this was said. A frame that has made more waits for the next. */
  saves: number
}

/** The look of the page, which the frame takes up: attributes of its root, and what the person has chosen themselves. */
export interface PluginLook {
  theme: 'light' | 'dark'
  locale: string
  attributes: Readonly<Record<string, string>>
  css: string
}

export interface PluginInit {
  type: 'ridavuz:plugin-init'
  look: PluginLook
  slot: PluginSlot
  context: PluginFrameContext
  /** Null when the plugin may keep nothing. */
  settings: PluginSettingsSnapshot | null
}

export type ToPluginFrame =
  | PluginInit
  | { type: 'ridavuz:plugin-context'; context: PluginFrameContext }
  | ({ type: 'ridavuz:plugin-route-response'; id: string } & PluginRouteAnswer)

export type PluginAction =
  | { kind: 'notify'; level: 'info' | 'success' | 'warning' | 'error'; title: string; message?: string }
  | { kind: 'command'; command: string; args?: unknown[] }
  | { kind: 'panel-select'; id: string }
  /** All that it keeps, and the names of what is different since the last time. */
  | { kind: 'settings-save'; value: PluginSettings; changed: readonly string[] }

export type FromPluginFrame =
  | { type: 'ridavuz:plugin-ready'; slot: PluginSlot }
  | { type: 'ridavuz:plugin-height'; height: number }
  | { type: 'ridavuz:plugin-error'; message: string }
  | ({ type: 'ridavuz:plugin-route-request'; id: string } & PluginRouteRequest)
  | ({ type: 'ridavuz:plugin-action' } & PluginAction)

export const PLUGIN_ROUTE_METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'] as const

/** For either side: the first message, the plugin's script. */
export const PLUGIN_HOST_TIMEOUT_MS = 20_000

export const pluginFrameMinHeight = (slot: PluginSlot): number => (slot === 'customize.plugins.detail' ? 120 : 16)
export const PLUGIN_FRAME_MAX_HEIGHT = 720

// What plugins keep ------------------------------------------------------------------------------------------------------

export const PLUGIN_SETTINGS_MAX_BYTES = 65_536
export const PLUGIN_SETTINGS_MAX_KEYS = 128

export const isPluginSettingsKey = (key: unknown): key is string =>
  typeof key === 'string' &&
  key.length <= 128 &&
  /^[^\x00-\x1f\x7f]+$/.test(key) &&
  !['__proto__', 'constructor', 'prototype'].includes(key)

/** Whole or not at all: a part of what somebody wanted to keep would be worse than the old. */
export function isPluginSettings(value: unknown): value is PluginSettings {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false
  const keys = Object.keys(value)
  return keys.length <= PLUGIN_SETTINGS_MAX_KEYS && keys.every(isPluginSettingsKey) && fits(value)
}

function fits(value: object) {
  try {
    return utf8Length(JSON.stringify(value)) <= PLUGIN_SETTINGS_MAX_BYTES
  } catch {
    return false
  }
}
