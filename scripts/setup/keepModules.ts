import type { Plugin } from 'vite'

const inlineMap = '\n//# sourceMappingURL=data:'

/**
 * Each file of page tests gets a page of its own, and with it hundreds of modules. While tests run once no module changes:
 * the browser may keep them, compiled, in place of asking for each one again. Their source maps are several times as long
 * as they are, and only the server reads them.
 */
export function keepModules(): Plugin {
  let isWatching = false
  return {
    name: 'ridavuz:keep-modules',
    enforce: 'pre',
    configureVitest({ vitest }) {
      isWatching = vitest.config.watch
    },
    configureServer({ middlewares }) {
      middlewares.use((_request, response, next) => {
        if (isWatching) return next()
        // Others forbid it before and after the module is made: only what is said last counts.
        const setHeader = response.setHeader.bind(response)
        const end = response.end.bind(response) as (body?: unknown, ...rest: unknown[]) => typeof response
        response.end = (body?: unknown, ...rest: unknown[]) => {
          const isModule = response.statusCode === 200 && /javascript/.test(String(response.getHeader('content-type')))
          if (!isModule || response.headersSent) return end(body, ...rest)
          setHeader('Cache-Control', 'max-age=86400, immutable')
          const at = typeof body === 'string' ? body.lastIndexOf(inlineMap) : -1
          return end(at < 0 ? body : (body as string).slice(0, at), ...rest)
        }
        next()
      })
    },
  }
}
