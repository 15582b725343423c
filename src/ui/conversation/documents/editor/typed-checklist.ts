import { $isListItemNode, $isListNode } from '@lexical/list'
import type { TextMatchTransformer } from '@lexical/markdown'

/** Whoever writes `- [ ] ` has a bulleted list after the first blank, where the toolkit takes the rest for text. */
export const typedChecklist: TextMatchTransformer = {
  type: 'text-match',
  dependencies: [],
  trigger: ' ',
  regExp: /^\[([ x]?)\] $/i,
  replace(node, [, sign]) {
    const item = node.getParent()
    const list = item?.getParent()
    if (!$isListItemNode(item) || !$isListNode(list) || list.getListType() !== 'bullet') return
    if (list.getChildrenSize() > 1 || node.getPreviousSibling()) return
    list.setListType('check')
    item.setChecked(sign?.toLowerCase() === 'x')
    node.remove()
    item.selectStart()
  },
}
