export { MainWindow } from './main-window.ts';
export { createWindowOperations } from './window-operations.ts';
