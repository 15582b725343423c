const norwegian =
  'betal|betaling|kjøp|bestill|til kassen|abonner|doner|overfør|overføring|ta ut|slett|fjern|forkast|papirkurv|si opp|avbestill'

/**
 * What is written on buttons that pay, send or delete something, by language. Each is part of a regular expression. Many
 * pages name a wrong language or none, so a word must not be harmless in another one, as the Dutch "wissen" is in German.
 */
export const riskyWords: Readonly<Record<string, string>> = {
  en: [
    'pay|payment|purchase|buy|checkout|check out|place order|place your order|order now|complete order|subscribe|donate',
    'send|transfer|wire|withdraw|delete|remove|destroy|erase|discard|trash|unsubscribe|close account',
    'cancel (?:my )?(?:subscription|account|order|plan)',
  ].join('|'),
  de: [
    'bezahlen|jetzt zahlen|zahlung|kaufen|kauf|zur kasse|bestellen|bestellung (?:abschicken|aufgeben|abschließen)',
    'zahlungspflichtig|kostenpflichtig|abonnieren|spenden|senden|absenden|abschicken|versenden|verschicken',
    'überweisen|überweisung|abheben|auszahlen|löschen|entfernen|vernichten|verwerfen|papierkorb|abbestellen|kündigen',
    'stornieren|konto (?:schließen|auflösen)',
  ].join('|'),
  fr: [
    'payer|paiement|acheter|achat|commander|(?:passer|valider|confirmer) (?:la |ma |votre )?commande|abonner|faire un don',
    'envoyer|transférer|virement|virer|retirer|supprimer|effacer|détruire|jeter|corbeille|désabonner|résilier',
    '(?:fermer|clôturer) (?:le |mon |votre )?compte|annuler (?:la |ma |l.|mon |votre )?(?:commande|abonnement|compte)',
  ].join('|'),
  es: [
    'pagar|pago|paga|comprar|compra|(?:realizar|hacer|tramitar) (?:el )?pedido|pedir|suscribir(?:se|me)?|suscríbete|donar',
    'enviar|envía|transferir|transferencia|retirar|eliminar|elimina|borrar|quitar|destruir|descartar|papelera',
    'darse de baja|(?:cerrar|cancelar) (?:la |el |mi |tu )?(?:cuenta|suscripción|pedido|plan)',
  ].join('|'),
  it: [
    'pagare|paga|pagamento|acquistare|acquista|acquisto|comprare|compra|ordina(?! per)|abbonati|dona|donare',
    'inviare|invia|trasferire|trasferisci|bonifico|prelevare|preleva|eliminare|elimina|cancellare|cancella|rimuovere',
    'rimuovi|distruggi|scarta|cestino|disdire|disdici|(?:chiudi|chiudere|annulla) (?:il |l.)?(?:account|conto|ordine)',
  ].join('|'),
  pt: [
    'pagar|pagamento|comprar|compra|encomendar|fazer (?:o )?pedido|finalizar pedido|assinar|subscrever|doar',
    'enviar|transferir|transferência|sacar|levantar|excluir|eliminar|apagar|remover|destruir|descartar|lixeira|lixo',
    '(?:encerrar|fechar|cancelar) (?:a |o |minha |meu )?(?:conta|assinatura|subscrição|pedido|encomenda|plano)',
  ].join('|'),
  nl: [
    'betalen|betaal|betaling|kopen|koop|afrekenen|bestellen|bestel|bestelling plaatsen|abonneren|doneren|doneer',
    'verzenden|verzend|versturen|verstuur|stuur|overmaken|overboeken|geld opnemen|verwijderen|verwijder|weggooien',
    'prullenbak|opzeggen|afmelden|(?:account|rekening) sluiten|(?:bestelling|abonnement) annuleren',
  ].join('|'),
  pl: [
    'zapłać|płacę|płatność|kup|kupuję|kupić|zamów|zamawiam|złóż zamówienie|subskrybuj|przekaż|wpłać',
    'wyślij|prześlij|przelej|przelew|wypłać|usuń|skasuj|kosz|wypisz się',
    '(?:zamknij|anuluj) (?:konto|subskrypcję|zamówienie|plan)',
  ].join('|'),
  sv: [
    'betala|betalning|köp|köpa|beställ|beställa|till kassan|prenumerera|skänk|donera|skicka|överför|överföring|ta ut',
    'radera|ta bort|släng|papperskorgen|avprenumerera|säg upp|(?:avsluta|stäng) kontot?|avbeställ',
  ].join('|'),
  da: [
    'betal|betaling|køb|bestil|til kassen|abonner|doner|overfør|overførsel|hæv|slet|fjern|kassér|papirkurv',
    'afmeld|opsig|(?:luk|afslut) konto(?:en)?|annuller (?:ordre|abonnement)',
  ].join('|'),
  no: norwegian,
  nb: norwegian,
  nn: norwegian,
  fi: [
    'maksa|maksu|osta|tilaa|kassalle|lahjoita|lähetä|siirrä|tilisiirto|nosta|poista|roskakori|irtisano',
    'peruuta (?:tilaus|tili)|sulje tili',
  ].join('|'),
  is: 'greiða|borga|kaupa|panta|gerast áskrifandi|senda|millifæra|taka út|eyða|fjarlægja|henda|segja upp|loka reikningi',
}
