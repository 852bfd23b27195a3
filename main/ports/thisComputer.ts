/*
 * Chooses by platform name which reader of processes and sockets to build, and hands it what it
 * needs to run programs.
 */
import type { Clock } from '#core/clock.ts'
import type { Environment } from '#main/run/run.ts'
import type { Computer } from './computer.ts'
import { createLinux } from './linux.ts'
import { createMac } from './mac.ts'
import { createWindows } from './windows.ts'

export interface ComputerNeeds {
  clock: Clock
  environment: Environment
  system: NodeJS.Platform
}

/** Null for a system that nobody knows how to ask. */
export function thisComputer({ system, clock, environment }: ComputerNeeds): Computer | null {
  if (system === 'linux') return createLinux()
  // The macOS reader runs its programs with a fixed environment, so only the clock is passed on.
  if (system === 'darwin') return createMac({ clock })
  return system === 'win32' ? createWindows({ clock, environment }) : null
}
