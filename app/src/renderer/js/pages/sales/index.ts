import './graph/index.ts';
import './soldFiles/index.ts';
