/*
 * Gathers the repositories into one object and derives from it the type through which the rest of
 * the program asks them. Its keys are the model names that a question carries: the thread looks up
 * `models[model][method]`, and the client's proxy passes on whatever names it is given. A
 * repository added here can therefore be asked without a change to either side.
 */
import type { Database } from 'better-sqlite3';

import { createCollectionFiguresRepository } from '../collections/index.ts';
import { createDashboardRepository } from '../dashboard/index.ts';
import { createGoalProgressRepository } from '../goals/index.ts';
import { createHotSalesRepository } from '../hotSales/index.ts';
import { createKeywordAnalysisRepository } from '../keywords/index.ts';
import { createKeywordThemesRepository } from '../keywordThemes/index.ts';
import { createNotificationFiguresRepository } from '../notifications/index.ts';
import { createPortfolioRepository } from '../portfolio/index.ts';
import { createPortfolioHealthRepository } from '../portfolioTrends/index.ts';
import { createOwnRecords } from '../rankTracking/index.ts';
import { createSalesRepository } from '../sales/index.ts';
import { createSalesStatsRepository } from '../salesStats/index.ts';
import { createSalesAssetsRepository } from '../soldFiles/index.ts';
import { createUploadStatsRepository } from '../uploadStats/index.ts';

/** Every read model, each made once over one read-only connection. A method reads and computes without a wait. */
export function createReadModels(db: Database) {
  // Made first because goals and notifications build on it too; all three share this one instance.
  const portfolioTrends = createPortfolioHealthRepository(db);
  // A `forget` order calls `invalidate` on each model that has it. One that keeps answers without
  // offering that method would go on giving old ones after a refresh.
  return {
    dashboard: createDashboardRepository(db),
    sales: createSalesRepository(db),
    soldFiles: createSalesAssetsRepository(db),
    hotSales: createHotSalesRepository(db),
    salesStats: createSalesStatsRepository(db),
    portfolioTrends,
    portfolio: createPortfolioRepository(db),
    uploadStats: createUploadStatsRepository(db),
    keywords: createKeywordAnalysisRepository(db),
    keywordThemes: createKeywordThemesRepository(db),
    goals: createGoalProgressRepository(db, portfolioTrends),
    collections: createCollectionFiguresRepository(db),
    ownRecords: createOwnRecords(db),
    notifications: createNotificationFiguresRepository(db, portfolioTrends),
  };
}

export type ReadModels = ReturnType<typeof createReadModels>;

/**
 * `(year: number) => string[]` becomes `(year: number) => Promise<string[]>`. Arguments and
 * answers are cloned on their way between the threads, so they can't contain functions.
 */
type Answered<Method> = Method extends (...args: infer Args) => infer Answer ? (...args: Args) => Promise<Answer> : never;

/** The read models as the rest of the program sees them: the same methods, answered by the reading thread. */
export type Reading = {
  [Model in keyof ReadModels]: { [Method in keyof ReadModels[Model]]: Answered<ReadModels[Model][Method]> };
};
