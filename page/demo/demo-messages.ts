import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';

export type DemoMessage = FormattedMessage;

const WORK: PublicMailAccount = {
  id: 'demo-work',
  provider: 'yandex',
  email: 'anna@galereya.example',
  displayName: 'Рабочая почта',
  color: '#4f70db',
};
const PERSONAL: PublicMailAccount = {
  id: 'demo-personal',
  provider: 'gmail',
  email: 'anna.belova@pochta.example',
  displayName: 'Личная почта',
  color: '#d18c44',
};
export const DEMO_ACCOUNTS: PublicMailAccount[] = [WORK, PERSONAL];

const GLEB = { name: 'Глеб Санин', address: 'gleb@masterskaya.example' };
const PRESS = { name: 'Типография «Оттиск»', address: 'zakaz@ottisk.example' };
const HOUR_AND_SEVEN_MINUTES = 67 * 60 * 1000;

type Letter = Pick<DemoMessage, 'from' | 'subject' | 'preview' | 'text'> & Partial<DemoMessage>;

const LETTERS: Letter[] = [
  {
    from: GLEB,
    subject: 'План выставки: залы, свет и даты монтажа',
    preview: 'Собрал всё по выставке в одно письмо, посмотрите до четверга.',
    text: `Анна, доброе утро!

Собрал всё по выставке в одно письмо. Северный зал — 24 работы, Круглый — 9, монтаж начинаем двенадцатого.

Свет привозят четырнадцатого утром. Если успеем развесить за два дня, останется время на спокойную проверку звука.

Посмотрите, пожалуйста, подписи к работам до четверга.

Глеб`,
    read: false,
    starred: true,
  },
  {
    from: PRESS,
    subject: 'Макет каталога готов к проверке',
    preview: 'Обложка и первые тридцать две страницы ждут вашего решения.',
    text: `Здравствуйте, Анна!

Макет каталога готов: обложка и первые тридцать две страницы ждут вашего решения.

Бумагу забронировали до пятницы. Если правок не будет, тираж приедет к открытию.

Типография «Оттиск»`,
    read: false,
  },
  {
    from: { name: 'Дина Чехова', address: 'dina@galereya.example' },
    subject: 'Подписи к работам, вторая редакция',
    preview: 'Исправила имена и годы, в Круглом зале не хватает двух табличек.',
    text: `Анна, привет!

Исправила имена и годы. В Круглом зале не хватает двух табличек, размеры пришлю после обеда.

И ещё: автор просит не сокращать название серии, даже если оно займёт две строки.

Дина`,
  },
  {
    accountId: PERSONAL.id,
    from: { name: 'Илья Ром', address: 'ilya.rom@pochta.example' },
    subject: 'Билеты в Казань',
    preview: 'Взял на утренний поезд, обратно в воскресенье вечером.',
    text: `Аня, привет!

Взял на утренний поезд, обратно в воскресенье вечером. Места рядом, у окна — твоё.

Гостиницу посмотрю сегодня. Хочется поближе к набережной, чтобы гулять пешком.

Илья`,
    starred: true,
  },
  {
    from: { name: 'Жанна Кит', address: 'zhanna@smeta.example' },
    subject: 'Встреча по смете',
    preview: 'Предлагаю созвониться в среду в 15:00 и закрыть вопрос с перевозкой.',
    text: `Анна, добрый день!

Предлагаю созвониться в среду в 15:00 и закрыть вопрос с перевозкой. Осталось две строки, по которым мы расходимся.

Если среда занята, подойдёт и четверг до обеда.

Жанна`,
  },
  {
    from: { name: 'Команда Velmora Mail', address: 'hello@velmora.example' },
    subject: 'Как всё устроено',
    preview: 'Несколько подсказок, с которых удобно начать.',
    text: `Здравствуйте!

Слева — ящики и группы, рядом — папки. Письмо можно перетащить в папку мышью или отправить в архив одной кнопкой.

Нажмите «=» на письме, чтобы выбрать все письма этого отправителя. Любое действие над письмами можно отменить.

Приятного знакомства,
команда Velmora Mail`,
  },
  {
    from: GLEB,
    subject: 'Фотографии с прошлого открытия',
    preview: 'Отобрал сорок кадров, остальные лежат в общей папке.',
    text: `Анна, здравствуйте!

Отобрал сорок кадров, остальные лежат в общей папке. Подписать успею к вечеру.

Кадр у окна в Северном зале просится на афишу.

Глеб`,
  },
  {
    folder: 'Archive',
    from: PRESS,
    subject: 'Приглашения напечатаны',
    preview: 'Двести приглашений упакованы и ждут курьера.',
    text: `Здравствуйте, Анна!

Двести приглашений упакованы и ждут курьера. Конверты положили отдельно.

Спасибо, что работаете с нами!

Типография «Оттиск»`,
  },
];

/** The sample letters, dated back from the moment when the page was loaded. */
export const demoMessages: DemoMessage[] = LETTERS.map((letter, index) => ({
  id: `demo-${index + 1}`,
  uid: index + 1,
  accountId: WORK.id,
  folder: 'INBOX',
  date: new Date(Date.now() - index * HOUR_AND_SEVEN_MINUTES).toISOString(),
  to: [{ name: 'Анна', address: WORK.email }],
  cc: [],
  replyTo: [],
  inReplyTo: '',
  references: [],
  messageId: '',
  read: true,
  starred: false,
  hasAttachments: false,
  attachments: [],
  size: letter.text.length,
  ...letter,
}));
