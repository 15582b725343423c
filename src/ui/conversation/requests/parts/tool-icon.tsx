import { PreviewIcon } from '#ui/base/kit/preview-icon.tsx'
import { CardIcon } from '../../cards/kit/icon.tsx'

/** The logo of the tool that a request is about, else the figure of its name. */
export function ToolIcon({ tool, src }: { tool: string; src: string | undefined }) {
  const figure = <CardIcon name={tool} size={16} />
  return src ? <PreviewIcon src={src} fallback={figure} /> : figure
}
