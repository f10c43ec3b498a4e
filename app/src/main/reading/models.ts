import type { Database } from 'better-sqlite3';

import { createCollectionFiguresRepository } from '../collectionFiguresRepository.ts';
import { createDashboardRepository } from '../dashboardRepository.ts';
import { createGoalProgressRepository } from '../goalProgressRepository.ts';
import { createHotSalesRepository } from '../hotSalesRepository.ts';
import { createKeywordAnalysisRepository } from '../keywordAnalysisRepository.ts';
import { createKeywordThemesRepository } from '../keywordThemesRepository.ts';
import { createNotificationFiguresRepository } from '../notificationFiguresRepository.ts';
import { createPortfolioHealthRepository } from '../portfolioHealthRepository.ts';
import { createPortfolioRepository } from '../portfolioRepository.ts';
import { createOwnRecords } from '../rankTracking/matching.ts';
import { createSalesAssetsRepository } from '../salesAssetsRepository.ts';
import { createSalesRepository } from '../salesRepository.ts';
import { createSalesStatsRepository } from '../salesStatsRepository.ts';
import { createUploadStatsRepository } from '../uploadStatsRepository.ts';

/** Every read model, each made once over one read-only connection. A method reads and computes without a wait. */
export function createReadModels(db: Database) {
  const portfolioHealth = createPortfolioHealthRepository(db);
  return {
    dashboard: createDashboardRepository(db),
    sales: createSalesRepository(db),
    salesAssets: createSalesAssetsRepository(db),
    hotSales: createHotSalesRepository(db),
    salesStats: createSalesStatsRepository(db),
    portfolioHealth,
    portfolio: createPortfolioRepository(db),
    uploadStats: createUploadStatsRepository(db),
    keywords: createKeywordAnalysisRepository(db),
    keywordThemes: createKeywordThemesRepository(db),
    goals: createGoalProgressRepository(db, portfolioHealth),
    collections: createCollectionFiguresRepository(db),
    ownRecords: createOwnRecords(db),
    notifications: createNotificationFiguresRepository(db, portfolioHealth),
  };
}

export type ReadModels = ReturnType<typeof createReadModels>;

type Answered<Method> = Method extends (...args: infer Args) => infer Answer ? (...args: Args) => Promise<Answer> : never;

/** The read models as the rest of the program sees them: the same methods, answered by the reading thread. */
export type Reading = {
  [Model in keyof ReadModels]: { [Method in keyof ReadModels[Model]]: Answered<ReadModels[Model][Method]> };
};
