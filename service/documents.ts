import { z } from 'zod'
import {
  type Api,
  type Call,
  json,
  optionalText,
  organizationPath,
  pageOf,
  readBody,
  readQuery,
  Refusal,
  text,
} from './http.ts'
import { organizationOf, type Service, userOf } from './service.ts'
import { type DocumentThread, newId, publishDocument, type StoredDocument } from './workspace.ts'

const documentsPath = `${organizationPath}/artefacts`
const threadsPath = `${documentsPath}/:document/comment_threads`

/** After a comment the agent answers, and later writes what it promised. */
const answerDelay = 2500
const editDelay = 6000

/** Documents that agents write, and people with them. */
export function addDocumentRoutes(api: Api, service: Service): void {
  const documentOf = (c: Call): StoredDocument => {
    const id = c.req.param('document')
    const document = organizationOf(service, c).documents.find((each) => each.slug === id || each.id === id)
    if (!document) throw new Refusal(404, 'The document does not exist.')
    return document
  }
  const editableOf = (c: Call): StoredDocument => {
    const document = documentOf(c)
    if (!document.canEdit) throw new Refusal(403, 'You can’t edit this document.')
    return document
  }
  const threadOf = (c: Call, document: StoredDocument): DocumentThread => {
    const thread = document.threads.find(({ id }) => id === c.req.param('thread'))
    if (!thread) throw new Refusal(404, 'The comment does not exist.')
    return thread
  }
  const addComment = (thread: DocumentThread, author: string, kind: 'agent' | 'person', body: string) =>
    thread.comments.push({
      id: newId('comment'),
      author,
      author_kind: kind,
      body,
      created_at: new Date().toISOString(),
    })

  function answerComment(c: Call, document: StoredDocument, thread: DocumentThread): void {
    const agent = organizationOf(service, c).agents.find(({ id }) => id === document.agentId)
    if (!agent) return
    setTimeout(() => addComment(thread, agent.name, 'agent', 'Good point. I’m writing it down.'), answerDelay).unref()
    setTimeout(() => {
      const content = document.draft?.content ?? document.versions.at(-1)!.content
      const note = `“${thread.quote.replaceAll(/\s+/g, ' ').slice(0, 60)}” is explained on the notice board.`
      publishDocument(document, `${content.trimEnd()}\n\n${note}\n`, agent.name)
    }, editDelay).unref()
  }

  api.get(documentsPath, (c) => {
    const query = readQuery(c, {
      editable: z.literal('true'),
      limit: text,
      cursor: optionalText,
      created_by_agent: optionalText,
    })
    const all = organizationOf(service, c).documents.filter(
      ({ agentId }) => query.created_by_agent === undefined || agentId === query.created_by_agent,
    )
    const { items, next } = pageOf(all, query.cursor, Number(query.limit))
    return json({
      artefacts: items.map(({ id, slug, title, versions }) => ({ id, slug, title, version: versions.length })),
      pagination: { next },
    })
  })

  api.get(`${documentsPath}/:document/page`, (c) => {
    const { version, file } = readQuery(c, { version: optionalText, file: optionalText })
    const organization = organizationOf(service, c)
    const document = documentOf(c)
    const number = Number(version ?? document.versions.length)
    const shown = document.versions[number - 1]
    if (!shown) throw new Refusal(404, 'The version does not exist.')
    const isLatest = number === document.versions.length
    return json({
      organization: { id: organization.id, slug: organization.slug },
      artefact: {
        id: document.id,
        slug: document.slug,
        title: document.title,
        version: number,
        source: shown.source,
        publisher: { name: shown.publisher },
      },
      selected_path: file ?? `${document.slug}.md`,
      draft: isLatest ? document.draft : null,
      preview: { kind: 'markdown', content: shown.content },
      permissions: { edit_content: isLatest && document.canEdit },
      comment_threads: document.threads,
    })
  })

  api.put(`${documentsPath}/:document/draft`, async (c) => {
    const { content, revision } = await readBody(c, { content: text, revision: z.int() })
    const document = editableOf(c)
    if (revision !== (document.draft?.revision ?? 0)) throw new Refusal(409, 'The draft was changed by someone else.')
    document.draft = { content, revision: revision + 1, updated_by: userOf(service, c).name }
    return json({ version: document.versions.length, revision: document.draft.revision })
  })

  api.post(threadsPath, async (c) => {
    const { anchor, quote, body } = await readBody(c, { anchor: text, quote: text, body: text.min(1) })
    const document = editableOf(c)
    const thread: DocumentThread = { id: anchor, quote, resolved: false, comments: [] }
    addComment(thread, userOf(service, c).name, 'person', body)
    document.threads.push(thread)
    answerComment(c, document, thread)
    return json({ thread })
  })

  api.post(`${threadsPath}/:thread/comments`, async (c) => {
    const { body } = await readBody(c, { body: text.min(1) })
    const thread = threadOf(c, editableOf(c))
    addComment(thread, userOf(service, c).name, 'person', body)
    return json({ thread })
  })

  api.patch(`${threadsPath}/:thread`, async (c) => {
    const { resolved } = await readBody(c, { resolved: z.boolean() })
    const thread = threadOf(c, editableOf(c))
    thread.resolved = resolved
    return json({ thread })
  })
}
