/**
 * Pictures that a plugin names as if this page had them. "/plugins/NAME/assets/a.png" lies among its files; any other is a
 * route of its service.
 */
import { resolvePluginEntryUrl, resolvePluginRouteUrl } from '#core/plugins/urls.ts'

export type ElementProps = Readonly<Record<string, unknown>> | null | undefined

const file = /^\/plugins\/(?:bmh-)?([a-z\d][\w.-]{0,63})\/assets\/(.+\.(?:png|jpe?g|webp|gif|svg|ico))$/i

/** What an element of the plugin gets in place of its props. */
export function rewritePluginImageProps(base: string, type: unknown, props: ElementProps): ElementProps {
  const src = type === 'img' ? props?.src : undefined
  if (typeof src !== 'string' || !/^\/[^?#]+$/.test(src) || src === '/plugin-host.html') return props
  const route = resolvePluginRouteUrl(base, src)?.href
  if (!route) return props
  const [, name, path] = file.exec(src) ?? []
  const own = name && resolvePluginEntryUrl(base, `assets/${name}/${path}`)?.href
  if (!own) return { ...props, src: route }
  function onError(event: { currentTarget: HTMLImageElement }) {
    const { currentTarget: image } = event
    if (image.src === own) image.src = route!
    else if (typeof props?.onError === 'function') props.onError(event)
  }
  return { ...props, src: own, onError }
}
