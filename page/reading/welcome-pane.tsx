import { LockKeyhole, Mails, MonitorSmartphone } from 'lucide-react';
import { BrandLockup } from '../kit/look/brand.tsx';
import { useWorkspace } from '../workspace/workspace.ts';

const FEATURES = [
  { icon: Mails, text: 'Все аккаунты вместе' },
  { icon: LockKeyhole, text: 'Пароли под защитой' },
];
const SYNC_FEATURE = { icon: MonitorSmartphone, text: 'Синхронизация устройств' };

/** Shown in the reading pane while no message is open. */
export function WelcomePane() {
  const { workspace, state, view } = useWorkspace();
  const connected = view.accounts.length > 0;
  const features = window.velmora ? [...FEATURES, SYNC_FEATURE] : FEATURES;
  return (
    <div className="welcome-pane">
      {connected ? (
        <>
          <h2>Место для важных писем</h2>
          <p>Выберите письмо слева, чтобы прочитать его, ответить или сохранить на потом.</p>
        </>
      ) : (
        <>
          <h2>
            Вся ваша почта.
            <br />
            Один спокойный интерфейс.
          </h2>
          <p>Рабочие задачи и личные разговоры&nbsp;— рядом. Подключите почту и начните с чистого листа.</p>
          {state.snapshot.sync.hasOtherMail && (
            <p role="status">
              Почта прежнего входа в Velmora Sync сохранена на этом компьютере и вернётся вместе с ним.
            </p>
          )}
          <button type="button" className="button primary" onClick={() => workspace.openAddAccount()}>
            Подключить почтовый аккаунт
          </button>
          <button type="button" className="link-button" onClick={() => workspace.setDemo(true)}>
            Посмотреть демо интерфейса
          </button>
        </>
      )}
      <ul>
        {features.map(({ icon: Icon, text }) => (
          <li key={text}>
            <Icon />
            {text}
          </li>
        ))}
      </ul>
      <BrandLockup />
      {!window.velmora && (
        <p className="note">Веб-просмотр интерфейса. Подключение почты доступно в настольном приложении.</p>
      )}
    </div>
  );
}
