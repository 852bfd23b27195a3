/** Joins the environment of a git that shows this key at the platform. It is no argument, so no list of processes shows it. */
export function gitKey(address: string, key: string): Record<string, string> {
  const here = /^https?:\/\/(127(?:\.\d+){3})[:/]/.exec(address)?.[1]
  return {
    // Whatever stands between this computer and others isn't asked for what is here.
    ...(here && { no_proxy: here }),
    GIT_CONFIG_COUNT: '1',
    GIT_CONFIG_KEY_0: `http.${address}.extraHeader`,
    GIT_CONFIG_VALUE_0: `Authorization: Bearer ${key}`,
  }
}
