import { demoProposals } from './demo/proposals.ts'
import { type Api, type Call, json, orletPath, readBody, Refusal, text } from './http.ts'
import { agentOf, type Service, userOf } from './service.ts'

export function addWorkflowProposalRoutes(api: Api, service: Service): void {
  const proposals = new Map(demoProposals.map((proposal) => [proposal.id, { ...proposal }]))
  const path = `${orletPath}/workflow_proposals/:proposal`
  const find = (c: Call) => {
    const proposal = proposals.get(c.req.param('proposal') ?? '')
    if (proposal?.agent_id !== agentOf(service, c).id) throw new Refusal(404, 'The proposal does not exist.')
    return proposal
  }
  const assertDigest = (proposal: ReturnType<typeof find>, digest: string) => {
    if (proposal.digest !== digest) throw new Refusal(409, 'The proposal changed. Look at it again.')
  }

  api.get(path, (c) => json(find(c)))

  api.post(`${path}/save`, async (c) => {
    const { digest } = await readBody(c, { digest: text })
    const proposal = find(c)
    assertDigest(proposal, digest)
    proposal.saved = { at: new Date().toISOString(), by: { kind: 'user', name: userOf(service, c).name } }
    return json(proposal)
  })

  api.post(`${path}/revise`, async (c) => {
    const { digest, model, reasoning } = await readBody(c, { digest: text, model: text, reasoning: text.nullable() })
    const proposal = find(c)
    assertDigest(proposal, digest)
    proposal.agent_steps = { model, reasoning: reasoning ?? 'default', reasoning_mixed: false }
    proposal.digest = `${proposal.digest}+`
    return json(proposal)
  })
}
