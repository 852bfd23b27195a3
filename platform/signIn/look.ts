/** Style sheet, script and fonts of the pages, from the folder into which the build has put them. */
import { readFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { notFound, type OpenRoute } from '#platform/http/route.ts'

const types: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.woff2': 'font/woff2',
}

export const lookRoutes = (folder: string | null): OpenRoute[] =>
  ['/look/{name}', '/look/fonts/{name}'].map((path) => ({
    open: true,
    method: 'GET',
    path,
    async handle({ params: { name = '' } }) {
      const type = /^[\w-]+\.\w+$/.test(name) ? types[extname(name)] : undefined
      if (!folder || !type) return notFound
      const file = join(folder, path.includes('fonts') ? 'fonts' : '', name)
      const body = await readFile(file).catch(() => null)
      return body ? { status: 200, headers: { 'content-type': type }, body } : notFound
    },
  }))
