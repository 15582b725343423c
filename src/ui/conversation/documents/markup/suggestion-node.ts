import {
  $applyNodeReplacement,
  $copyNode,
  type DOMExportOutput,
  ElementNode,
  enumValue,
  type LexicalNode,
  type NodeKey,
  nodeSchema,
  type RangeSelection,
  stringValue,
  withField,
} from 'lexical'

export type SuggestionKind = 'insert' | 'delete'

export const unknownAuthor = 'Someone'

const schema = nodeSchema<SuggestionNode>()({
  kind: withField(enumValue(['insert', 'delete']), { field: '__kind' }),
  suggestionId: withField(stringValue(), { field: '__suggestionId' }),
  author: withField(stringValue(), { field: '__author' }),
})

/** Text that somebody suggests to add or to take away. */
export class SuggestionNode extends ElementNode {
  /** @internal */ __kind: SuggestionKind
  /** @internal */ __suggestionId: string
  /** @internal */ __author: string

  override $config() {
    return this.config('suggestion', { children: 'inline', extends: ElementNode, inline: true, json: schema })
  }

  constructor(kind: SuggestionKind = 'insert', suggestionId = '', author = unknownAuthor, key?: NodeKey) {
    super(key)
    this.__kind = kind
    this.__suggestionId = suggestionId
    this.__author = author
  }

  getKind(): SuggestionKind {
    return this.getLatest().__kind
  }

  setKind(kind: SuggestionKind): this {
    const self = this.getWritable()
    self.__kind = kind
    return self
  }

  getSuggestionId(): string {
    return this.getLatest().__suggestionId
  }

  setSuggestionId(id: string): this {
    const self = this.getWritable()
    self.__suggestionId = id
    return self
  }

  getAuthor(): string {
    return this.getLatest().__author
  }

  setAuthor(author: string): this {
    const self = this.getWritable()
    self.__author = author
    return self
  }

  #describe(element: HTMLElement): void {
    element.dataset.suggestionId = this.__suggestionId
    element.title = `${this.__author} suggested ${this.__kind === 'insert' ? 'adding' : 'removing'} this`
  }

  override createDOM(): HTMLElement {
    const element = document.createElement(this.__kind === 'insert' ? 'ins' : 'del')
    this.#describe(element)
    return element
  }

  override updateDOM(previous: this, element: HTMLElement): boolean {
    if (previous.__kind !== this.__kind) return true
    this.#describe(element)
    return false
  }

  override exportDOM(): DOMExportOutput {
    return { element: this.createDOM() }
  }

  /** Enter inside it goes on with the same suggestion in the next block. */
  override insertNewAfter(_: RangeSelection, restoreSelection = true): ElementNode {
    const next = $copyNode(this)
    this.insertAfter(next, restoreSelection)
    return next
  }

  override canBeEmpty(): false {
    return false
  }

  override canInsertTextBefore(): false {
    return false
  }

  override canInsertTextAfter(): false {
    return false
  }

  override isInline(): true {
    return true
  }
}

export function $createSuggestionNode(kind: SuggestionKind, id: string, author: string): SuggestionNode {
  return $applyNodeReplacement(new SuggestionNode(kind, id, author))
}

export function $isSuggestionNode(node: LexicalNode | null | undefined): node is SuggestionNode {
  return node instanceof SuggestionNode
}

const shortId = () => crypto.randomUUID().slice(0, 8)

export const newSuggestionId = (): string => `s-${shortId()}`
export const newCommentId = (): string => `c-${shortId()}`

/** The name as it can stand in the text. Names are compared in this form, else one's own suggestions look strange. */
export function cleanAuthor(name: string): string {
  const clean = name.replaceAll(/[<>{}\n]/g, '').trim()
  // Not in the middle of a letter that takes two places.
  return (
    clean
      .slice(0, 80)
      .replace(/[\uD800-\uDBFF]$/, '')
      .trim() || unknownAuthor
  )
}
