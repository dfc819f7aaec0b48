/** For the application's Node, which would else let the garbage of young objects fill 48 MB. */
export const applicationOptions = ['--max-semi-space-size=4']
