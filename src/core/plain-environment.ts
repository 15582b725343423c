/** The environment for a program of ours: flags for this process alone would keep another one from starting. */
export function plainEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { NODE_OPTIONS: _, ...rest } = environment
  return rest
}
