export type Person = { name: string; address: string };

const person = (name: string, address: string): Person => ({ name, address });

/** The owners of the two sample mailboxes. */
export const anna = person('Анна Белова', 'anna@example.test');
export const studio = person('Студия «Север»', 'studio@example.test');

/** Anna's private mailbox at Gmail. */
export const annaAtHome = person('Анна Белова', 'anna.belova@gmail.com');

/** The mailbox of the house, which the sync service reads for Anna, and one at Yandex that isn't connected yet. */
export const house = person('Совет дома 14', 'dom14@example.test');
export const annaForFriends = person('Анна Белова', 'anna.belova@yandex.ru');

/** The mailbox at Outlook, which Anna can connect too. */
export const annaOnTrips = person('Анна Белова', 'anna.belova@outlook.com');

export const dina = person('Дина Чехова', 'dina@muzey.example');
export const gleb = person('Глеб Санин', 'gleb@sever.example');
export const ilya = person('Илья Ром', 'ilya@rom.example');
export const zhanna = person('Жанна Кит', 'zhanna@kit.example');
export const vera = person('Vera Lind', 'vera@lind.example');
export const mother = person('Тамара Белова', 'tamara.belova@example.org');
export const printer = person('Типография «Оттиск»', 'zakaz@ottisk.example');
export const accountant = person('Ольга Рябинина', 'buh@sever.example');
export const developer = person('Тимур Алиев', 'timur@alievkod.example');
export const vestnik = person('Музейный вестник', 'vestnik@muzey.example');
export const paintShop = person('Лавка «Охра»', 'news@ohra.example');
export const courier = person('Доставка «Стриж»', 'status@strizh.example');
export const railway = person('Билеты на поезд', 'bilety@poezd.example');
export const neighbour = person('Сергей Павлович', 'sergey.dom14@example.org');
export const coach = person('Марина Лосева', 'marina@volna.example');
export const school = person('Изостудия «Ветка»', 'studia@vetka.example');
export const stranger = person('Служба безопасности', 'support@example-bank.example.net');
