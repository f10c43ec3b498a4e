// The script of the thread that reads the database.
import { parentPort, workerData } from 'node:worker_threads';

import { answerQuestions } from './answering.ts';

answerQuestions(parentPort!, workerData);
