const renameat2 = process.arch === 'arm64' ? 276 : 316

/** A Perl program that exchanges its two arguments without a moment in which either is missing, until it is ended. */
export const swapScript = `($a, $b) = @ARGV; $| = 1; print "swapping\\n"; syscall(${renameat2}, -100, $a, -100, $b, 2) while 1`
