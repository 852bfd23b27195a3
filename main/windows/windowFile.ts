/** `window.json`: which windows are open, and where each has its place. Read and replaced whole, each time. */
import { join } from 'node:path'
import { z } from '#core/schema.ts'
import { readOwnFile, writePrivateFile } from '#main/files/files.ts'
import type { WindowBounds } from './placement.ts'

const most = { windows: 12, slots: 64 }

const Finite = z.number()
const place = { x: Finite, y: Finite, width: Finite, height: Finite, maximized: z.boolean() }
const zoomFactor = Finite.optional()
const Bounds = z.object({ ...place, zoomFactor })
const OpenWindow = z.object({ slot: z.string().min(1), workspace: z.string().nullable() })

/** A window to open: its folder, and the slot whose place it takes. */
export interface OpenWindowEntry {
  slot?: string
  workspace: string | null
}

export interface WindowState {
  /** Where a first window without a place of its own begins. */
  primary: WindowBounds | null
  /** In the order in which they were first kept. */
  slots: Record<string, WindowBounds>
  openWindows: OpenWindowEntry[]
}

const WindowFile = z.object({
  ...z.object(place).partial().shape,
  zoomFactor,
  version: z.literal(2).optional(),
  slots: z.record(z.string(), Bounds).optional(),
  openWindows: z.array(OpenWindow).optional(),
})

const fileIn = (userData: string) => join(userData, 'window.json')

export function readWindowState(userData: string): WindowState {
  const nothing = { primary: null, slots: {}, openWindows: [] }
  let file: z.infer<typeof WindowFile>
  try {
    file = WindowFile.parse(JSON.parse(readOwnFile(fileIn(userData)) ?? ''))
  } catch {
    return nothing
  }
  return {
    primary: Bounds.safeParse(file).data ?? null,
    slots: file.slots ?? {},
    openWindows: (file.openWindows ?? []).slice(0, most.windows),
  }
}

export function writeWindowState(userData: string, { primary, slots, openWindows }: WindowState) {
  const kept = Object.fromEntries(Object.entries(slots).slice(-most.slots))
  const file = { ...primary, version: 2, slots: kept, openWindows: openWindows.slice(0, most.windows) }
  writePrivateFile(fileIn(userData), `${JSON.stringify(file, null, 2)}\n`)
}

/** A first window's place is also where the next first one begins. */
export function saveSlotBounds(userData: string, slot: string, bounds: WindowBounds, isPrimary: boolean) {
  const state = readWindowState(userData)
  const primary = isPrimary || !state.primary ? bounds : state.primary
  writeWindowState(userData, { ...state, primary, slots: { ...state.slots, [slot]: bounds } })
}

export function saveOpenWindowList(userData: string, openWindows: OpenWindowEntry[]) {
  writeWindowState(userData, { ...readWindowState(userData), openWindows })
}
