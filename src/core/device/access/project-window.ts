import { type Dialogs, NotAvailable, type Questions } from '#platform/contract.ts'
import { escapeForPrompt } from '#shared/written-out.ts'
import { type ProjectAction, type ProjectsShown, showProjects, waitForCancel } from './page-scripts/show-projects.ts'
import {
  createProjectSetupModel,
  needsFewer,
  type ProjectSetupConfirmation,
  type ProjectSetupState,
} from './project-setup.ts'
import type { TrustedAgentChoice } from './trusted-agents.ts'

const style = `
  main { flex: 1 }
  #over { letter-spacing: 0.04em; text-transform: uppercase; font-size: 11px }
  main p { color: var(--muted); text-wrap: pretty }
  #roots { max-height: 84px; margin: 4px 0 0; padding: 0; overflow: auto; list-style: none }
  #roots li {
    overflow: hidden; color: var(--muted); font: 12px/20px var(--mono); text-overflow: ellipsis; white-space: pre;
    direction: ltr; unicode-bidi: bidi-override;
  }
  #row { display: flex; align-items: center; gap: 12px; margin-top: 8px }
  #row button { height: 28px; padding: 0 10px; font-size: 13px }
  #agents { max-height: 172px; margin: 4px 0; overflow: auto }
  #agents label { display: flex; align-items: flex-start; gap: 10px; padding: 4px 2px }
  #agents input { width: 16px; height: 16px; margin: 2px 0 0; accent-color: var(--fg) }
  #agents b { unicode-bidi: isolate; overflow-wrap: anywhere }
  small + small { margin-top: 8px }
  footer { padding-block: 16px; border-top: 1px solid var(--soft) }
  footer small { flex: 1 }
  footer b { color: var(--fg) }
  #cancel { border-color: transparent; color: var(--muted) }
  #allow { border-color: transparent; background: light-dark(#242424, #f1f93b); color: light-dark(#fff, #171717) }
`

const markup = `
<main>
  <style>${style}</style>
  <small id="over">Local project access</small>
  <h1>Choose your projects</h1>
  <p>Let approved agents request work on this computer.</p>
  <h2>Project folders</h2>
  <ul id="roots" aria-label="Selected project folders"></ul>
  <div id="row"><button id="choose">Choose projects…</button><p id="status" role="status">No projects selected</p></div>
  <section aria-label="Trusted agents">
    <h2>Add trusted agents (optional)</h2>
    <p>Selected sender/agent pairs can run commands from these working folders without asking each time.</p>
    <div id="agents" role="group" aria-label="Agent permissions"></div>
    <small id="offer" role="status"></small>
    <small>Existing remembered permissions are kept for unchanged projects. Other commands still need your approval,
      and cloud permissions are always checked.</small>
  </section>
</main>
<footer>
  <small><b>Commands use your OS account’s access.</b> Project folders are working directories, not a filesystem
    sandbox.</small>
  <button id="cancel">Cancel</button><button id="allow" disabled>Allow requests</button>
</footer>`

const failed = 'Project setup could not finish. Close this window and try again.'
const notSaved = 'These permissions could not be saved. Choose fewer trusted agents or change projects, then try again.'

function statusOf(state: ProjectSetupState): string {
  const count = state.roots.length
  if (state.error !== null) return state.error
  if (needsFewer(state)) return 'Choose fewer trusted agents or projects.'
  return count === 0 ? 'No projects selected' : `${count} project${count === 1 ? '' : 's'} selected`
}

const shownOf = (state: ProjectSetupState, hasFailed: boolean): ProjectsShown => ({
  roots: state.roots.map(escapeForPrompt),
  choices: state.choices.map(({ grantId, agentName, principalName, principalId }) => ({
    grantId,
    agent: escapeForPrompt(agentName),
    sender: escapeForPrompt(principalName),
    ids: `${principalId} · ${grantId}`,
  })),
  offer:
    state.choices.length > 0
      ? 'Showing up to 50 eligible permissions. Choose only agents and senders you trust; manage other permissions in Devices.'
      : 'No eligible agent permissions. Add permissions in Devices before requesting local work.',
  selectedGrants: state.selectedGrants,
  status: hasFailed ? failed : statusOf(state),
  canChoose: !hasFailed,
  canAllow: !hasFailed && state.error === null && state.roots.length > 0 && !needsFewer(state),
})

export interface ProjectWindowOptions {
  readonly questions: Questions
  readonly dialogs: Pick<Dialogs, 'chooseFolders'>
  readonly choices: readonly TrustedAgentChoice[]
  /** Rejects what could not be saved. */
  preview(confirmation: ProjectSetupConfirmation): Promise<void>
}

const failure = (message: string) => (cause: unknown) => {
  throw new Error(message, { cause })
}

/** Lets the person choose the folders in which agents may ask to work. Null when they choose none. */
export async function openProjectWindow(
  { questions, dialogs, choices, preview }: ProjectWindowOptions,
  signal: AbortSignal,
): Promise<ProjectSetupConfirmation | null> {
  const title = 'Local project access'
  const window = await questions
    .openForm({ title, width: 560, height: 600, markup }, signal)
    .catch(failure('Project setup could not open'))
  signal.throwIfAborted()
  if (!window) throw new Error('Open Quillmar to choose projects')
  const lifetime = new AbortController()
  const open = AbortSignal.any([signal, lifetime.signal])
  const chooseFolders = () =>
    dialogs.chooseFolders({ title: 'Choose projects for local tasks', accept: 'Choose projects', signal: open })
  const model = createProjectSetupModel(open, chooseFolders, choices)

  const carryOut = async (action: ProjectAction): Promise<ProjectSetupConfirmation | null> => {
    if (action.kind === 'choose') await model.choose()
    else if (action.kind === 'trust') model.trust(action.grantId, action.selected)
    else {
      const confirmation = model.confirm()
      try {
        await preview(confirmation)
        return confirmation
      } catch {
        model.refuse(notSaved)
      }
    }
    return null
  }
  const follow = async () => {
    let hasFailed = false
    for (;;) {
      const action = await window.run(showProjects, [shownOf(model.state(), hasFailed)])
      try {
        const confirmation = await carryOut(action)
        if (confirmation) return confirmation
      } catch (error) {
        if (error instanceof NotAvailable) {
          // Names what the person can do about it.
          model.refuse(error.message)
          continue
        }
        if (!lifetime.signal.aborted) console.error(error)
        hasFailed = true
      }
    }
  }

  try {
    const closed = window.closed.then(() => null, failure('Project setup closed unexpectedly'))
    const cancelled = window.run(waitForCancel, []).then(() => null)
    return await Promise.race([closed, cancelled, follow()])
  } finally {
    lifetime.abort(new Error('Project setup is unavailable'))
    window.close()
  }
}
