/*
 * Serves the files that conversations have made and the pictures that their tools returned. The
 * list across all conversations comes from `listMade`, while the other two routes read the store
 * directly and answer with a problem when the turn or picture isn't found. Pictures go out in
 * pieces, as base64, with what a caller needs to ask for the next one.
 */
import { artifactLines } from '#core/engine/artifacts.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route } from '#engine/http/route.ts'
import type { Store } from '#engine/store/store.ts'
import { loadItem } from '#engine/threads/items.ts'
import { noTurn } from '#engine/threads/routes/needs.ts'
import { loadTurn } from '#engine/threads/turns.ts'
import { mostBytes } from '#engine/workspace/files.ts'
import { loadPicture } from './artifacts.ts'
import { listMade } from './made.ts'

const mostListed = 200

/**
 * Fifteen digits at most keep the number exact. A sign, a fraction or an empty value gives
 * `otherwise`.
 */
const count = (text: string | null, otherwise: number) => (text && /^\d{1,15}$/.test(text) ? Number(text) : otherwise)

const noArtifact = () => problem(404, 'artifact_not_found', 'This picture is no longer kept.')

export const artifactRoutes = (store: Store): Route[] =>
  answers(artifactLines, {
    async 'GET /v1/artifacts'({ query, signal }) {
      const limit = Math.min(count(query.get('limit'), mostListed), mostListed)
      // Without `kinds` in the query the set is empty, which `listMade` takes as every kind.
      const kinds = new Set(query.get('kinds')?.split(',').filter(Boolean))
      const artifacts = await listMade(store, { search: query.get('search') ?? '', kinds, limit, signal })
      // A full list counts as truncated, even if it happens to hold the very last file.
      return ok({ artifacts, truncated: artifacts.length === limit })
    },

    'GET /v1/threads/{id}/turns/{turn}/artifacts': ({ params: { id, turn } }) =>
      store.read((sql) => {
        const known = loadTurn(sql, id, turn)
        if (!known) return noTurn()
        return ok({ artifacts: known.item_ids.flatMap((item) => loadItem(sql, item)?.artifacts ?? []) })
      }),

    'GET /v1/threads/{id}/turns/{turn}/artifacts/{artifact}': ({ params: { id, turn, artifact }, query }) => {
      const whole = store.read((sql) => loadPicture(sql, id, turn, artifact))
      const revision = artifact.replace('art_image_', '')
      // The id ends in the revision, so a caller who names none gets the picture, and one who
      // names another gets a 404.
      if (!whole || (query.get('revision') ?? revision) !== revision) return noArtifact()
      const offset = count(query.get('offset'), 0)
      // An offset past the end gives an empty piece that isn't truncated.
      const piece = whole.subarray(offset, offset + Math.min(count(query.get('limit'), mostBytes), mostBytes))
      return ok({
        artifact: { id: artifact, path: `artifacts/${artifact}.image` },
        ...{ content: piece.toString('base64'), encoding: 'base64', revision },
        ...{ size: whole.length, offset, bytes: piece.length, truncated: offset + piece.length < whole.length },
      })
    },
  })
