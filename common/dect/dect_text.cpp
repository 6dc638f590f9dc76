#include "common/dect/dect_text.h"

#include "common/os/kernel.h"

namespace tarv_os {

using language_texts = const char * [dect_text_id::count];

static constexpr language_texts english = {
    "Busy",
    "Hung up",
    "Not reachable",
    "On hold",
    "Dest. out of serv.",
    "Executed",
    "Wrong format",
    "Not allowed",
    "Vacant",
    "Master out of serv.",
    "PBX out of serv.",
    "Please login.",
    "All lines busy",
    "Parked",
    "Temporary failure",
    "Conference",
    "Conference failure",
    "Lunch",
    "Out",
    "Busy",
    "Meeting",
    "Travelling",
    "Part-time",
    "Holiday",
    "Free",
    "Temp.Out",
    "Other",
    "Voice mail",
    "Hunt Group: off",
};

// Missing translations use the English text. Texts are abbreviated so that they fit on one line of
// a display.
#define ENGLISH_ACTIVITIES                                                                         \
    english[17], english[18], english[19], english[20], english[21], english[22], english[23],     \
        english[24], english[25], english[26]

static constexpr language_texts dutch = {
    "Bezet",
    "Opgehangen",
    "Niet bereikbaar",
    "In de wacht",
    "Best. buiten dienst",
    "Uitgevoerd",
    "Onjuist formaat",
    "Niet toegestaan",
    "Niet in gebruik",
    "Master uit dienst",
    "PBX uit dienst",
    "Gelieve in te loggen.",
    english[12],
    "Geparkeerd",
    english[14],
    "Conferentie",
    "Conferentie mislukt",
    ENGLISH_ACTIVITIES,
    "Voicemail",
    nullptr,
};

static constexpr language_texts german = {
    "Besetzt",
    "Aufgelegt",
    "Nicht erreichbar",
    "Gehalten",
    "Ziel außer Betrieb",
    "Ausgeführt",
    "Falsches Format",
    "Nicht erlaubt",
    "Nicht vergeben",
    "Master außer Betr.",
    "PBX außer Betrieb",
    "Bitte anmelden.",
    "Leitungen belegt",
    "Geparkt",
    "Vorüberg. Fehler",
    "Konferenz",
    "Konferenzfehler",
    "Mittagspause",
    "Außer Haus",
    "Beschäftigt",
    "Besprechung",
    "Auf Reisen",
    "Teilzeit",
    "Urlaub",
    "Frei",
    "Kurz abwesend",
    "Sonstiges",
    "Sprachnachricht",
    english[28],
};

static constexpr language_texts french = {
    "Occupé",
    "Raccroché",
    "Non joignable",
    "En attente",
    "Dest. hors service",
    "Exécuté",
    "Format incorrect",
    "Non autorisé",
    "Non attribué",
    "Master hors service",
    "PBX hors service",
    "S'il vous plaît login.",
    english[12],
    "Parqué",
    english[14],
    english[15],
    english[16],
    "Déjeuner",
    "Sorti",
    "Occupé",
    "Réunion",
    "En voyage",
    "Temps partiel",
    "Vacances",
    "Libre",
    "Absent un instant",
    "Autre",
    "Boîte vocale",
    english[28],
};

static constexpr language_texts swedish = {
    "Upptaget",
    "Avslutat",
    "Ej anträffbar",
    "Väntläge",
    "Mål ur drift",
    "Utfört",
    "Fel format",
    "Ej tillåtet",
    "Vakant",
    "Master ur drift",
    "Växel ur drift",
    "Logga in",
    "Linjer upptagna",
    "Parkerat",
    "Tillfälligt fel",
    "Konferens",
    "Konferensfel",
    english[17],
    "Ute",
    "Upptagen",
    "Möte",
    "På resa",
    "Deltid",
    "Semester",
    "Ledig",
    "Tillfälligt ute",
    "Annat",
    "Röstbrevlåda",
    "Hunt Group: av",
};

static constexpr language_texts finnish = {
    "Varattu",
    "Puhelu päättyi",
    "Ei tavoitettavissa",
    "Pidossa",
    "Kohde ei käytössä",
    "Suoritettu",
    "Väärä muoto",
    "Ei sallittu",
    "Ei käytössä",
    "Master ei käytössä",
    "PBX ei käytössä",
    "Kirjaudu Sisään",
    english[12],
    "Pysäköity",
    english[14],
    "Neuvottelu",
    "Neuvotteluvirhe",
    "Lounas",
    "Ulkona",
    "Varattu",
    "Kokous",
    "Matkalla",
    "Osa-aikainen",
    "Loma",
    "Vapaa",
    "Hetken poissa",
    "Muu",
    "Puheposti",
    english[28],
};

static constexpr language_texts spanish = {
    "Ocupado",           "Colgado",
    "No localizable",    "Retenida",
    "Dest. fuera serv.", "Ejecutado",
    "Formato erróneo",   "No permitido",
    "Vacante",           "Master fuera serv.",
    "PBX fuera serv.",   "Anunciar por favor.",
    english[12],         "Aparcada",
    english[14],         "Conferencia",
    "Fallo conferencia", ENGLISH_ACTIVITIES,
    "Buzón de voz",      english[28],
};

static constexpr language_texts danish = {
    "Optaget",
    "Lagt på",
    "Kan ikke træffes",
    "Sat på hold",
    "Dest. ude af drift",
    "Udført",
    "Forkert format",
    "Ikke tilladt",
    "Ledigt nummer",
    "Master ude af drift",
    "PBX ude af drift",
    "Login",
    english[12],
    "Parkeret",
    english[14],
    "Konference",
    "Konferencefejl",
    "Frokost",
    "Ude",
    "Optaget",
    "Møde",
    "På rejse",
    "Deltid",
    "Ferie",
    "Fri",
    "Midlertidigt ude",
    "Andet",
    "Telefonsvarer",
    english[28],
};

static constexpr language_texts italian = {
    "Occupato",          "Riagganciato",       "Non raggiungibile",  "In attesa",
    "Dest. fuori serv.", "Eseguito",           "Formato errato",     "Non consentito",
    "Non assegnato",     "Master fuori serv.", "PBX fuori servizio", "Effettuare login.",
    english[12],         "Parcheggiata",       english[14],          "Conferenza",
    "Errore conferenza", ENGLISH_ACTIVITIES,   "Casella vocale",     english[28],
};

static constexpr language_texts norwegian = {
    "Opptatt",
    "Lagt på",
    "Ikke tilgjengelig",
    "På vent",
    "Dest. ute av drift",
    "Utført",
    "Feil format",
    "Ikke tillatt",
    "Ledig nummer",
    "Master ute av drift",
    "PBX ute av drift",
    "Vennligst logg inn",
    english[12],
    "Parkert",
    english[14],
    "Konferanse",
    "Konferansefeil",
    "Lunsj",
    "Ute",
    "Opptatt",
    "Møte",
    "På reise",
    "Deltid",
    "Ferie",
    "Fri",
    "Midlertidig ute",
    "Annet",
    "Telefonsvarer",
    english[28],
};

static constexpr language_texts portuguese = {
    spanish[0],           "Desligado",           "Não contactável",     "Em espera",
    "Dest. fora serviço", "Executado",           "Formato errado",      "Não permitido",
    "Não atribuído",      "Master fora serviço", "PBX fora de serviço", "Fazer login.",
    "Linhas ocupadas",    "Estacionada",         "Falha temporária",    "Conferência",
    "Falha conferência",  ENGLISH_ACTIVITIES,    "Correio de voz",      english[28],
};

static constexpr language_texts greek = {
    "Κατειλημμένο",       "Τερματίστηκε",       "Μη διαθέσιμο",    "Σε αναμονή",
    "Προορ. εκτός λειτ.", "Εκτελέστηκε",        "Λάθος μορφή",     "Δεν επιτρέπεται",
    "Κενός αριθμός",      "Master εκτός λειτ.", "PBX εκτός λειτ.", "Παρακαλώ συνδεθείτε.",
    "Γραμμές κατειλημ.",  "Σταθμευμένη",        "Προσωρινή βλάβη", english[15],
    "Αποτυχία διάσκεψης", ENGLISH_ACTIVITIES,   "Τηλεφωνητής",     english[28],
};

static constexpr language_texts turkish = {
    "Meşgul",          "Kapatıldı",        "Ulaşılamıyor",      "Beklemede",   "Hedef hizmet dışı",
    "Yapıldı",         "Yanlış biçim",     "İzin verilmiyor",   "Boş numara",  "Master hizmet dışı",
    "PBX hizmet dışı", "Lütfen bağlanın.", "Tüm hatlar meşgul", "Park edildi", "Geçici hata",
    "Konferans",       "Konferans hatası", ENGLISH_ACTIVITIES,  "Sesli mesaj", english[28],
};

static constexpr language_texts czech = {
    "Obsazeno",
    "Zavěšeno",
    "Nedostupný",
    "Přidrženo",
    "Cíl mimo provoz",
    "Provedeno",
    "Chybný formát",
    "Nepovoleno",
    "Volné číslo",
    "Master mimo provoz",
    "PBX mimo provoz",
    "Přihlaste se.",
    "Linky obsazeny",
    "Zaparkováno",
    "Dočasná chyba",
    "Konference",
    "Chyba konference",
    "Oběd",
    "Mimo",
    "Zaneprázdněn",
    "Schůzka",
    "Na cestách",
    "Částečný úvazek",
    "Dovolená",
    "Volno",
    "Dočasně mimo",
    english[26],
    "Hlasová schránka",
    english[28],
};

static constexpr language_texts hungarian = {
    "Foglalt",        "Letette",         "Nem elérhető",      "Tartásban",     "Cél nem üzemel",
    "Végrehajtva",    "Hibás formátum",  "Nem engedélyezett", "Nem kiosztott", "Master nem üzemel",
    "PBX nem üzemel", "Jelentkezzen be", "Vonalak foglaltak", "Parkolva",      "Átmeneti hiba",
    "Konferencia",    "Konferenciahiba", ENGLISH_ACTIVITIES,  "Hangposta",     english[28],
};

static constexpr language_texts polish = {
    "Zajęty",        "Rozłączono",       "Nieosiągalny",     "Zawieszone",     "Cel nieczynny",
    "Wykonano",      "Zły format",       "Niedozwolone",     "Numer wolny",    "Master nieczynny",
    "PBX nieczynna", "Zaloguj się",      "Linie zajęte",     "Zaparkowane",    "Błąd chwilowy",
    "Konferencja",   "Błąd konferencji", ENGLISH_ACTIVITIES, "Poczta głosowa", english[28],
};

static constexpr language_texts russian = {
    "Занято",
    "Отбой",
    "Недоступен",
    "На удержании",
    "Адресат не работает",
    "Выполнено",
    "Неверный формат",
    "Не разрешено",
    "Свободный номер",
    "Мастер не работает",
    "АТС не работает",
    "Введите имя.",
    "Все линии заняты",
    "Припаркован",
    "Временный сбой",
    "Конференция",
    "Сбой конференции",
    ENGLISH_ACTIVITIES,
    "Голосовая почта",
    english[28],
};

static constexpr language_texts slovak = {
    "Obsadené",
    "Zavesené",
    "Nedostupný",
    "Podržané",
    "Cieľ mimo prevádzky",
    "Vykonané",
    "Chybný formát",
    "Nepovolené",
    "Voľné číslo",
    "Master mimo prev.",
    "PBX mimo prevádzky",
    "Prihlástě sa.",
    "Linky obsadené",
    "Zaparkované",
    "Dočasná chyba",
    "Konferencia",
    "Chyba konferencie",
    ENGLISH_ACTIVITIES,
    "Hlasová schránka",
    english[28],
};

#undef ENGLISH_ACTIVITIES

static constexpr const language_texts* languages[dect_languages] = {
    &english,   &dutch,      &german, &french,  &swedish, &finnish,   &spanish, &danish,  &italian,
    &norwegian, &portuguese, &greek,  &turkish, &czech,   &hungarian, &polish,  &russian, &slovak,
};

const char* dect_text(uint8_t language, uint8_t id) {
    if (language >= dect_languages || id >= dect_text_id::count)
        return nullptr;
    if (id == dect_text_id::please_login &&
        !kernel::get_mode("PROVISION", "ACTIVE").value_or("").empty())
        return "";
    return (*languages[language])[id];
}

} // namespace tarv_os
