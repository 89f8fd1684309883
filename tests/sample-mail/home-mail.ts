import type { Conversation, Letter } from './letter.ts';
import { annaAtHome, coach, courier, ilya, mother, neighbour, railway, school, vera } from './people.ts';

/** Anna's private mail. */
const home = (letter: Omit<Letter, 'to'>): Letter => ({ ...letter, to: [annaAtHome] });
const fromHome = (letter: Omit<Letter, 'from'>): Letter => ({ ...letter, from: annaAtHome });

export const homeMail: Conversation[] = [
  {
    subject: 'Протечка в четырнадцатой',
    letters: [
      home({
        from: neighbour,
        ago: '2h',
        unread: true,
        folder: 'Дом/Ремонт',
        text: `Анна, добрый день. Сантехник был, прокладку сменил: у Вас под раковиной теперь сухо.

Пятно на потолке закрасят в четверг, нужно быть дома с 10 до 12. Подойдёт?`,
      }),
    ],
  },
  {
    subject: 'Бассейн: меняем вторник на среду',
    letters: [
      home({
        from: coach,
        ago: '35m',
        unread: true,
        text: `Девочки, во вторник меняют воду, поэтому плаваем в среду в 19:30.

Кто не может, напишите до вечера, перенесу абонемент.`,
      }),
    ],
  },
  {
    subject: 'Маршрут по Карелии & что взять',
    letters: [
      home({
        from: ilya,
        ago: '1d 19:05',
        folder: 'Поездки/Карелия',
        text: `Набросал маршрут: три дня, две ночёвки, одна настоящая баня.

В посёлке "Лесное" есть магазин, так что тушёнку на всю неделю не тащим.`,
        files: [{ file: 'labels.txt', name: 'Список вещей.txt' }],
      }),
      fromHome({
        to: [ilya],
        ago: '1d 21:40',
        text: 'Баня решает. Спальники возьму у мамы, палатка за тобой.',
      }),
      home({
        from: ilya,
        ago: '5h',
        starred: true,
        folder: 'Поездки/Карелия',
        text: 'Договорились. Палатку проверил: колья на месте, молния заедает, смажу.',
      }),
    ],
  },
  {
    subject: 'Рисунок на выставку',
    letters: [
      home({
        from: school,
        ago: '2d 15:30',
        text: `Анна, Ваш натюрморт берём на весеннюю выставку студии. Принесите его, пожалуйста, в раме и с подписью на обороте.

Вот так он стоит у нас сейчас.`,
        files: [{ file: 'room.jpg', name: 'Натюрморт в зале.jpg' }],
      }),
    ],
  },
  {
    subject: "Don't forget the recipe!",
    letters: [
      home({
        from: vera,
        ago: '4d 12:10',
        text: `Dear Anna, here's what I promised: 500 g of flour, cardamom, butter < 200 g & a lot of patience.

The buns don't keep, so invite somebody.`,
      }),
      fromHome({ to: [vera], ago: '4d 18:25', text: 'Thank you! Somebody is already invited.' }),
    ],
  },
  {
    subject: 'Посылка ждёт в пункте выдачи',
    letters: [
      home({
        from: courier,
        ago: '3d 08:15',
        unread: true,
        text: 'Код получения 4417. Храним семь дней, потом отправим обратно.',
      }),
    ],
  },
  {
    subject: 'Фотографии с дачи',
    letters: [
      home({
        from: mother,
        ago: '6d 20:00',
        starred: true,
        text: 'Аня, яблоня зацвела! Отец говорит, что это он её уговорил.',
        files: [{ file: 'poster.png', name: 'Яблоня.png' }],
      }),
    ],
  },
  {
    subject: 'Ваш билет до Петрозаводска',
    letters: [
      home({
        from: railway,
        ago: '9d 10:20',
        folder: 'Поездки',
        text: 'Вагон 7, места 21 и 22. Отправление в 21:05, посадка за полчаса.',
        files: [{ file: 'invoice.pdf', name: 'Билет.pdf' }],
      }),
    ],
  },
  {
    subject: 'Показания счётчиков',
    letters: [
      home({
        from: neighbour,
        ago: '28d 09:00',
        folder: 'Архив',
        text: 'Собрал по всему подъезду и отправил. Спасибо, что не забыли в этот раз.',
      }),
    ],
  },
];
