// Runs a program to its end while this process stays awake.
import { spawn } from 'node:child_process'

/** Answers its exit code; 1 when it could not be started or was killed. */
export function run(program, args, options) {
  return new Promise((ended) => {
    const child = spawn(program, args, { stdio: 'inherit', ...options })
    child.once('error', (error) => {
      console.error(error.message)
      ended(1)
    })
    child.once('close', (code) => ended(code ?? 1))
  })
}
