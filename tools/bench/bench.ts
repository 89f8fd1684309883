import { join } from 'node:path';
import { startLikeProgram } from '../owned-program.ts';

// Some measurements run parts of the program in their own process, so that process gets the program's limits.
const { stdout, ended, errors } = startLikeProgram(
  join(import.meta.dirname, 'measurements.ts'),
  process.env,
  process.argv.slice(2),
);
for await (const lines of stdout) process.stdout.write(lines);
const [code] = await ended;
process.stderr.write(errors());
process.exitCode = code ?? 1;
