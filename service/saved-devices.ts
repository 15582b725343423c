import { type Api, organizationPath } from './http.ts'
import { readSavedState, type SavedDevices, writeSavedState } from './sessions.ts'
import type { Workspace } from './workspace.ts'

/** A computer stays registered over a restart, as whoever is signed in does. Comes before the routes of the devices. */
export function keepDevices(api: Api, workspace: Workspace, file: string): void {
  const saved = readSavedState(file).devices
  for (const [id, key] of Object.entries(saved?.keys ?? {})) workspace.deviceKeys.set(id, key)
  for (const organization of workspace.organizations) {
    const { allAgentsAccess, ...lists } = saved?.organizations[organization.id] ?? {}
    Object.assign(organization, lists)
    for (const id of allAgentsAccess ?? []) organization.allAgentsAccess.add(id)
  }

  const state = (): SavedDevices => ({
    keys: Object.fromEntries(workspace.deviceKeys),
    organizations: Object.fromEntries(
      workspace.organizations.map(({ id, devices, deviceGrants, allAgentsAccess }) => [
        id,
        { devices, deviceGrants, allAgentsAccess: [...allAgentsAccess] },
      ]),
    ),
  })
  api.use(`${organizationPath}/devices/*`, async (c, next) => {
    await next()
    if (c.req.method === 'POST' && c.res.ok) writeSavedState(file, { devices: state() })
  })
}
