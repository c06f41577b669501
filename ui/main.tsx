import { createRoot } from 'react-dom/client';
import { PlainPage } from './plain-page';

const root = document.getElementById('root');
if (root) createRoot(root).render(<PlainPage />);
