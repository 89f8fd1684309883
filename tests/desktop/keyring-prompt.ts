import { execFile } from 'node:child_process';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';

const PASSWORD = 'sandbox';

const answers = {
  choose: [...PASSWORD, 'Tab', ...PASSWORD, 'Return'],
  unlock: [...PASSWORD, 'Return'],
  refuse: ['Escape'],
};

/**
 * Answers the desktop's question for the password of its keyring. A prompt that has just appeared may lose typed text
 * and then asks again, so it is answered until `isDone`.
 */
export async function answerKeyringPrompt(
  env: NodeJS.ProcessEnv,
  answer: keyof typeof answers,
  isDone: () => boolean | Promise<boolean>,
): Promise<void> {
  while (!(await isDone())) {
    const prompt = await findKeyringPrompt(env);
    if (prompt) {
      await xdotool(env, 'windowfocus', prompt);
      await xdotool(env, 'key', ...answers[answer]);
    }
    await pause(500);
  }
}

/** The window of the question, if it is shown. */
export async function findKeyringPrompt(env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const found = await xdotool(env, 'search', '--onlyvisible', '--class', 'gcr-prompter').catch(() => '');
  return found.split('\n')[0] || undefined;
}

async function xdotool(env: NodeJS.ProcessEnv, ...request: string[]): Promise<string> {
  return (await promisify(execFile)('xdotool', request, { env })).stdout;
}
