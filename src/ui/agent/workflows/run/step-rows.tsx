import { type ReactNode, useState } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { ChevronDown } from '#ui/base/kit/icons/registry.ts'
import type { WorkflowStepRow } from '#ui/state/api/workflow-records.ts'
import { actorTiles, StepTile } from '../diagram/step-kinds.tsx'
import { longListItem } from './long-list-item.ts'
import { DownArrow } from '../diagram/workflow-diagram.tsx'

const harnessLogos = new Map([
  ['anthropic', { path: '/harnesses/claude.svg', isDark: false }],
  ['openai', { path: '/harnesses/openai.svg', isDark: true }],
])

/** The address of a picture on the service's web site. */
export type AssetUrl = (path: string) => string

const unchanged: AssetUrl = (path) => path

/** The steps of a workflow as a list. */
export function WorkflowStepRows({
  rows,
  assetUrl = unchanged,
}: {
  rows: readonly WorkflowStepRow[]
  assetUrl?: AssetUrl
}) {
  return (
    <ol className="m-0 flex list-none flex-col p-0">
      {rows.map((row, index) => (
        <li
          // Rows may repeat an id, and their order is theirs.
          key={index}
          className={`flex flex-col items-center ${longListItem(rows.length)}`}
          style={{ marginInlineStart: `min(${16 * row.depth}px, 20%)` }}
        >
          <StepRow row={row} assetUrl={assetUrl} />
          {index < rows.length - 1 && <DownArrow className="h-4" />}
        </li>
      ))}
    </ol>
  )
}

/** Plain elements, since a workflow may have hundreds of them. */
function StepRow({ row, assetUrl }: { row: WorkflowStepRow; assetUrl: AssetUrl }) {
  const { detail, actor, conditional } = row
  const className = `w-full overflow-clip rounded-popup border bg-raised text-ui-md shadow-(--agents-workflow-card-lift) border-(--agents-workflow-card-edge) ${conditional ? 'border-dashed' : ''}`
  if (!detail) {
    return (
      <div className={className}>
        <RowHead row={row} assetUrl={assetUrl} />
      </div>
    )
  }
  const isCode = actor === 'command' || actor === 'sandbox'
  return (
    <details className={`group/row ${className}`}>
      <summary className="block cursor-pointer rounded-[inherit] outline-none focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus">
        <RowHead row={row} assetUrl={assetUrl}>
          <Icon
            icon={ChevronDown}
            size="sm"
            tone="muted"
            className="transition-[rotate] duration-move ease-ui-out group-open/row:rotate-180 motion-reduce:transition-none"
          />
        </RowHead>
      </summary>
      <div
        // It scrolls, so the keyboard has to reach it.
        tabIndex={0}
        className={`max-h-60 overflow-y-auto border-t border-line-soft px-3 py-2 wrap-anywhere whitespace-pre-wrap text-fg-muted focus-visible:-outline-offset-2 focus-visible:outline-focus ${isCode ? 'font-mono text-ui-sm' : 'text-ui-compact'}`}
      >
        {detail}
      </div>
    </details>
  )
}

function RowHead({ row, assetUrl, children }: { row: WorkflowStepRow; assetUrl: AssetUrl; children?: ReactNode }) {
  const { actor, title, line, who } = row
  return (
    <span className="flex min-h-11 items-center gap-2.5 py-1.5 ps-2.5 pe-3 text-start">
      <ActorTile actor={actor} assetUrl={assetUrl} />
      <span className="min-w-0 flex-1">
        <span className="block font-semibold wrap-anywhere">{title}</span>
        {line && <span className="block text-ui-sm wrap-anywhere text-fg-muted">{line}</span>}
      </span>
      <span className="flex max-w-[42%] items-center gap-1.5">
        <span
          className={`min-w-0 text-end text-ui-sm wrap-anywhere ${actor === 'you' ? 'text-tone-warning' : 'text-fg-muted'}`}
        >
          {who}
        </span>
        {children}
      </span>
    </span>
  )
}

/** A logo that cannot be reached gives way to the agent's own tile. */
function ActorTile({ actor, assetUrl }: { actor: string; assetUrl: AssetUrl }) {
  const [isMissing, setIsMissing] = useState(false)
  const logo = harnessLogos.get(actor)
  if (!logo || isMissing)
    return <StepTile look={actorTiles.get(logo ? 'agent' : actor) ?? actorTiles.get('command')!} />
  return (
    <span className="grid size-6 shrink-0 place-items-center rounded-full border border-line bg-raised">
      <img
        src={assetUrl(logo.path)}
        alt=""
        className={mergeClassNames('size-3.5', logo.isDark && 'dark:invert')}
        onError={() => setIsMissing(true)}
      />
    </span>
  )
}
