import {
  $create,
  $getState,
  $setState,
  createState,
  DecoratorNode,
  type DOMExportOutput,
  type LexicalNode,
} from 'lexical'
import type { ReactNode } from 'react'
import { MentionMark, type MentionRecord } from './mention-mark.tsx'
import { WrittenText } from '#ui/base/kit/written-text.tsx'

const recordState = createState('agent', { parse: (value) => value as MentionRecord })

/** An agent or integration in the text, which reads as its slug. */
export class MentionNode extends DecoratorNode<ReactNode> {
  override $config() {
    return this.config('agent-mention', {
      extends: DecoratorNode,
      stateConfigs: [{ stateConfig: recordState, flat: true }],
    })
  }

  override createDOM(): HTMLElement {
    const element = document.createElement('span')
    element.className = 'inline-block max-w-full align-top'
    return element
  }

  override updateDOM(): false {
    return false
  }

  override exportDOM(): DOMExportOutput {
    const element = document.createElement('span')
    element.textContent = $getState(this, recordState).name
    return { element }
  }

  override getTextContent(): string {
    return `@${$getState(this, recordState).slug}`
  }

  /** The caret steps over it, and one press of a key deletes it. */
  override isKeyboardSelectable(): false {
    return false
  }

  override decorate(): ReactNode {
    return <MentionChip record={$getState(this, recordState)} />
  }
}

export function $createMentionNode(record: MentionRecord): MentionNode {
  return $setState($create(MentionNode), recordState, record)
}

export function $isMentionNode(node: LexicalNode | null | undefined): node is MentionNode {
  return node instanceof MentionNode
}

/** Takes the newest record of the same slug. */
export function $renewMention(node: MentionNode, records: ReadonlyMap<string, MentionRecord>): void {
  const current = $getState(node, recordState)
  const latest = records.get(current.slug)
  if (latest && latest !== current) $setState(node, recordState, latest)
}

function MentionChip({ record }: { record: MentionRecord }) {
  return (
    <span
      title={'toolkit' in record ? record.description : undefined}
      className="my-px inline-flex h-5.5 max-w-full items-center gap-1 rounded-sm bg-selected ps-[3px] pe-1.5 align-top text-ui-md font-medium select-none"
    >
      <MentionMark record={record} sizeClass="size-4" />
      <WrittenText>{record.name}</WrittenText>
    </span>
  )
}
