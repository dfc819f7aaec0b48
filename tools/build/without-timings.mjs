/** On a slow machine the bundler would warn whoever starts the application about the time of its own plugins. */
export const withoutTimings = {
  name: 'without-timings',
  config: () => ({ build: { rolldownOptions: { checks: { bundlerTimings: false } } } }),
}
