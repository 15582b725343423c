import { $isListItemNode, $isListNode, ListNode } from '@lexical/list'
import { $getNodeByKey, type LexicalEditor } from 'lexical'

/** The number of the next item. One that only holds an inner list has none. */
const $nextNumber = (list: ListNode) =>
  list.getStart() +
  list.getChildren().filter((item) => $isListItemNode(item) && !$isListNode(item.getFirstChild())).length

/** Items that are parted from their list go on counting behind it. Under another item they begin anew. */
export const registerListNumbers = (editor: LexicalEditor): (() => void) =>
  editor.registerNodeTransform(ListNode, (list) => {
    const before = editor.getEditorState()._nodeMap
    const first = before.get(list.getFirstChild()?.getKey() ?? '')
    if (!first?.__parent || before.has(list.getKey())) return
    const origin = $getNodeByKey(first.__parent)
    let start = list.getStart()
    if ($isListItemNode(list.getParent())) start = 1
    else if ($isListNode(origin) && origin.getListType() === 'number' && origin.getNextSiblings().includes(list))
      start = $nextNumber(origin)
    if (start !== list.getStart()) list.setStart(start)
  })
