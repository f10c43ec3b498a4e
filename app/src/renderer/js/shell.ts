// At load, the pages' scripts only register listeners.
import './notifications/index.ts';
import './pages/agencies/index.ts';
import './pages/collections/index.ts';
import './pages/dashboard/index.ts';
import './pages/goals/index.ts';
import './pages/help-support/index.ts';
import './pages/hot-sales/index.ts';
import './pages/keywords/index.ts';
import './pages/portfolio-trends/index.ts';
import './pages/portfolio/index.ts';
import './pages/rank-tracking/index.ts';
import './pages/sales-stats/index.ts';
import './pages/sales/graph/index.ts';
import './pages/sales/soldFiles/index.ts';
import './pages/upload-stats/index.ts';
import { initialise } from './shell/initialise.ts';
import './shell/publish.ts';

document.addEventListener('DOMContentLoaded', () => void initialise());
