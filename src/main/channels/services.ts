import type { NativeCore } from '../../core/core.ts';
import type { PageQuestions } from '../questions/questions.ts';

/** What the handlers reach; the composition root builds it. */
export interface Services {
  native(): NativeCore;
  questions: PageQuestions;
}
