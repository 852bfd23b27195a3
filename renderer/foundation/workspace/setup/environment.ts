/** What the scripts of a repository learn of the worktree they run in. */

/** The same for a folder at any time, so that its server is where it was. */
export function workspacePort(path: string): number {
  let hash = 2_166_136_261
  for (let at = 0; at < path.length; at++) hash = Math.imul(hash ^ path.charCodeAt(at), 16_777_619)
  return 42_000 + ((hash >>> 0) % 2000) * 10
}

export function workspaceEnvVars(workspacePath: string, rootPath: string, name: string): Record<string, string> {
  const port = String(workspacePort(workspacePath))
  return {
    RIDAVUZ_WORKSPACE_PATH: workspacePath,
    RIDAVUZ_ROOT_PATH: rootPath,
    RIDAVUZ_WORKSPACE_NAME: name,
    RIDAVUZ_PORT: port,
    PORT: port,
  }
}
