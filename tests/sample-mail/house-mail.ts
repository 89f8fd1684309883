import type { Conversation, Letter } from './letter.ts';
import {
  anna,
  annaForFriends,
  annaOnTrips,
  house,
  ilya,
  neighbour,
  printer,
  railway,
  vera,
} from './people.ts';

const toHouse = (letter: Omit<Letter, 'to'>): Letter => ({ ...letter, to: [house] });

/** Letters from neighbours to the mailbox of their house, which Anna looks after. */
export const houseMail: Conversation[] = [
  {
    subject: 'Собрание в четверг',
    letters: [
      {
        from: house,
        to: [neighbour, anna],
        ago: '3d 18:00',
        text: `Соседи, собираемся в четверг в 19:00 у второго подъезда.

Решаем две вещи: велопарковка и кто поливает клумбу в августе.`,
      },
      toHouse({
        from: neighbour,
        ago: '50m',
        unread: true,
        text: 'Буду. Клумбу беру на себя, но только если кто-нибудь починит шланг.',
      }),
    ],
  },
  {
    subject: 'Объявления для подъездов',
    letters: [
      toHouse({
        from: printer,
        ago: '1d 11:15',
        starred: true,
        text: 'Двенадцать листов А3 готовы, ламинация вышла ровно. Забрать можно до семи вечера.',
        files: [{ file: 'invoice.pdf', name: 'Счёт за печать.pdf' }],
      }),
    ],
  },
  {
    subject: 'Кино во дворе',
    letters: [
      toHouse({
        from: ilya,
        ago: '6h',
        unread: true,
        text: `Проектор есть, экраном будет глухая стена. Нужна розетка из подвала и тишина до одиннадцати.

Кому писать про розетку?`,
      }),
    ],
  },
];

/** The mail of the mailboxes that can be connected in the browser. */
export const friendsMail: Conversation[] = [
  {
    subject: 'Открытка из Лиссабона',
    letters: [
      {
        from: vera,
        to: [annaForFriends],
        ago: '2d 13:20',
        unread: true,
        text: 'Трамваи здесь того же цвета, что и твой зонт. Обнимаю!',
        files: [{ file: 'poster.png', name: 'Открытка.png' }],
      },
    ],
  },
];

export const travelMail: Conversation[] = [
  {
    subject: 'Билеты до Выборга',
    letters: [
      {
        from: railway,
        to: [annaOnTrips],
        ago: '4h',
        unread: true,
        text: 'Суббота, 9:12, вагон 4, места 31 и 32. Электронный билет предъявляется при посадке.',
        files: [{ file: 'invoice.pdf', name: 'Билеты.pdf' }],
      },
    ],
  },
  {
    subject: 'Комната у крепости',
    letters: [
      {
        from: vera,
        to: [annaOnTrips],
        ago: '1d 10:05',
        text: 'Хозяйка держит комнату до пятницы. Окна во двор, завтрак с восьми.',
      },
      { from: annaOnTrips, to: [vera], ago: '1d 10:40', text: 'Берём! Приедем в субботу к полудню.' },
    ],
  },
];
