import { Logo } from '#ui/kit';
import styles from './welcome-screen.module.css';

export function WelcomeScreen() {
  return (
    <div className={styles.welcome}>
      <div className={styles.rings}>
        <Logo size={80} />
      </div>
      <h1>Oskavel</h1>
      <p>Let's get to work</p>
    </div>
  );
}
