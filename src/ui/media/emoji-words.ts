/** What people call an emoji beside its English name: one a line, in lower case and without accents, French first. */
export const WORDS = `
😀 sourire content heureux happy smile
😃 sourire joie content happy
😄 sourire rire joie yeux
😁 sourire dents fier
😆 rire fou hilare lol
😅 ouf gene sueur soulage
🤣 mort de rire hilare ptdr rofl
😂 rire larmes lol mdr
😉 clin oeil wink
😊 sourire timide gentil rougir
😇 ange sage innocent
🥰 amoureux tendresse calin love
😍 amoureux yeux coeur adore love
🤩 etoiles impressionne waouh wow
😘 bisou baiser kiss
😋 miam delicieux gourmand langue
😛 langue taquin
😜 clin oeil langue blague
🤪 fou dingue
🤑 argent riche dollar
🤗 calin accueil merci hug
🤭 oups rire gene
🤫 chut silence secret
🤔 reflechir doute pense hmm
🤐 bouche cousue secret silence
🤨 sceptique doute sourcil
😐 neutre bof
😑 blase
😶 muet sans voix
😏 malin coquin
😒 blase agace
🙄 yeux ciel exaspere
😬 gene grimace malaise
😌 soulage zen calme
😔 triste pensif decu
😪 sommeil fatigue
😴 dormir dodo sommeil sleep
😷 masque malade
🤒 malade fievre thermometre
🤕 blesse tete bandage
🤢 nausee degoute vert
🤮 vomir malade
🤧 rhume eternuer mouchoir
🥵 chaud chaleur canicule
🥶 froid gele glace
🥴 ivre etourdi
🤯 tete explose choque incroyable
🥳 fete anniversaire party bravo
😎 lunettes soleil cool
🤓 intello lunettes geek nerd
🧐 monocle examine
😕 confus perplexe
😟 inquiet
🙁 triste
😮 surpris oh
😲 etonne choque
😳 gene rougir surpris
🥺 supplie sil te plait mignon
😢 triste pleurer larme
😭 pleurer sanglots triste
😱 peur cri horreur
😞 decu triste
😓 sueur stress
😩 epuise fatigue
😫 epuise fatigue
🥱 bailler ennui fatigue
😤 fache fier souffle
😡 colere furieux rage
😠 fache colere
🤬 insulte colere gros mots
😈 diable demon malin
💀 mort crane squelette
💩 caca crotte merde
🤡 clown
👻 fantome halloween
👽 extraterrestre alien
🤖 robot
😺 chat sourire
🙈 singe yeux cache gene
🙉 singe oreilles
🙊 singe bouche oups
💋 bisou baiser levres
💌 lettre amour
💘 coeur fleche amour
💖 coeur brillant amour
💔 coeur brise rupture triste
❤️ coeur amour
🧡 coeur orange
💛 coeur jaune
💚 coeur vert
💙 coeur bleu
💜 coeur violet
🤎 coeur marron
🖤 coeur noir
🤍 coeur blanc
💯 cent parfait score
💥 boum explosion
💦 gouttes eau sueur
💤 dodo dormir zzz
👋 salut bonjour coucou au revoir hello
🖐️ main cinq
✋ main stop
👌 ok parfait
✌️ paix victoire peace
🤞 croise doigts chance
🤟 je t aime
🤘 rock metal
👈 gauche doigt
👉 droite doigt
👆 haut doigt
👇 bas doigt
👍 pouce bien ok
👎 pouce bas non nul
✊ poing
👊 poing coup
👏 bravo applaudir merci
🙌 hourra bravo youpi
🤝 accord poignee main
🙏 merci priere sil te plait
✍️ ecrire devoir
💪 force muscle courage
🧠 cerveau intelligence
👀 yeux regarde voir
👶 bebe
👨‍🎓 etudiant diplome
👩‍🎓 etudiante diplome
👨‍🏫 professeur prof enseignant
👩‍🏫 professeure prof enseignante
🤷 sais pas bof hausse epaules
🤦 facepalm desespere
💃 danse fete
🕺 danse fete
🏃 courir footing
👪 famille
🐶 chien chiot
🐱 chat chaton
🐭 souris
🐹 hamster
🐰 lapin
🦊 renard
🐻 ours
🐼 panda
🐨 koala
🐯 tigre
🦁 lion
🐮 vache
🐷 cochon
🐸 grenouille
🐵 singe
🐔 poule poulet
🐧 pingouin manchot
🐦 oiseau
🐤 poussin
🦆 canard
🦅 aigle
🦉 hibou chouette
🐺 loup
🐴 cheval
🦄 licorne
🐝 abeille
🐛 chenille bug
🦋 papillon
🐌 escargot
🐞 coccinelle
🐜 fourmi
🕷️ araignee
🐢 tortue
🐍 serpent
🐙 poulpe pieuvre
🐟 poisson
🐬 dauphin
🐳 baleine
🦈 requin
🐘 elephant
🦒 girafe
🐑 mouton
🐐 chevre
💐 bouquet fleurs
🌸 fleur cerisier printemps
🌹 rose fleur
🌻 tournesol fleur
🌷 tulipe fleur
🌱 pousse plante
🌲 sapin arbre
🌳 arbre
🌴 palmier plage
🌵 cactus
🍀 trefle chance
🍁 feuille automne erable
🍂 feuilles automne
🍄 champignon
🍇 raisin
🍉 pasteque
🍊 orange mandarine
🍋 citron
🍌 banane
🍍 ananas
🍎 pomme
🍐 poire
🍑 peche
🍒 cerise
🍓 fraise
🥝 kiwi
🍅 tomate
🥑 avocat
🥕 carotte
🌽 mais
🥔 pomme de terre patate
🥐 croissant
🥖 baguette
🍞 pain
🧀 fromage
🍖 viande
🍗 poulet cuisse
🍔 burger hamburger
🍟 frites
🍕 pizza
🌭 hot dog
🥪 sandwich
🌮 tacos
🥗 salade
🍿 popcorn cinema
🍝 pates spaghetti
🍜 nouilles soupe ramen
🍣 sushi
🍦 glace
🍩 donut beignet
🍪 biscuit cookie
🎂 gateau anniversaire
🍰 gateau part
🍫 chocolat
🍬 bonbon
🍭 sucette
🍯 miel
🍼 biberon bebe
☕ cafe the chaud
🍵 the
🍷 vin
🍺 biere
🍻 biere sante tchin
🥂 champagne tchin sante
🍾 champagne fete
🍴 couverts manger
⚽ football foot
🏀 basket
🏈 football americain
🎾 tennis
🏐 volley
🏉 rugby
🏓 ping pong
🏸 badminton
🥊 boxe
⛷️ ski
🎯 cible objectif
🎮 jeu video manette
🎲 de jeu
🧩 puzzle
♟️ echecs
🎨 peinture art dessin
🎭 theatre
🎉 fete bravo felicitations
🎊 fete confettis
🎈 ballon anniversaire
🎁 cadeau
🎃 halloween citrouille
🎄 noel sapin
🎆 feu artifice
🏆 trophee victoire gagne
🥇 or premier medaille
🥈 argent deuxieme medaille
🥉 bronze troisieme medaille
🎫 billet ticket
🚗 voiture auto
🚕 taxi
🚌 bus
🚑 ambulance
🚒 pompiers
🚓 police
🚲 velo
🛵 scooter
🏍️ moto
🚄 tgv train
🚆 train
🚇 metro
🚋 tram
✈️ avion voyage
🚀 fusee espace
🚁 helicoptere
⛵ bateau voile
🚢 bateau
⛽ essence
🚦 feu circulation
🌍 terre afrique
🌎 terre amerique
🌏 terre asie
🏔️ montagne neige
🏖️ plage vacances
🏕️ camping tente
🏠 maison
🏢 bureau immeuble
🏥 hopital
🏫 ecole lycee
🏨 hotel
🏰 chateau
🗼 tour
🌙 lune nuit
🌞 soleil
☀️ soleil beau temps
⭐ etoile
🌟 etoile brillante
☁️ nuage
🌧️ pluie
⛈️ orage
❄️ neige flocon froid
⛄ bonhomme neige
⚡ eclair foudre electricite
🔥 feu flamme chaud
💧 goutte eau
🌊 vague mer
🌈 arc en ciel
☔ parapluie pluie
⏰ reveil alarme heure
⌛ sablier temps
⏳ sablier attente
⌚ montre
🕛 midi minuit
📱 telephone portable
☎️ telephone
💻 ordinateur portable
⌨️ clavier
🖨️ imprimante
📷 photo appareil
🎥 camera film
📺 tele television
🔋 batterie pile
🔌 prise chargeur
💡 ampoule idee
🔦 lampe
📚 livres etudier
📖 livre lire
📓 cahier
📝 note ecrire devoir
✏️ crayon
🖊️ stylo
📏 regle
📐 equerre
🎒 sac ecole cartable
🎓 diplome etudes
📅 calendrier date
📎 trombone
📌 punaise epingle
📍 position lieu
✂️ ciseaux
🗑️ poubelle
🔒 cadenas ferme securite
🔓 cadenas ouvert
🔑 cle
🔨 marteau
🔧 outil reparer
⚙️ reglages
⚖️ balance justice
💊 medicament
🩹 pansement
🌡️ temperature
💰 argent sac
💶 euro billet argent
💳 carte bancaire
🎵 musique note
🎶 musique notes
🎤 micro chanter
🎧 casque musique
🎸 guitare
🎹 piano
🥁 batterie tambour
🎻 violon
📧 mail courriel
✉️ lettre enveloppe
📦 colis paquet
🔔 cloche notification
🔕 silence muet
🛒 courses caddie
🛏️ lit dormir
🚿 douche
🧹 balai menage
👑 couronne roi reine
💍 bague mariage
👓 lunettes
👕 tee shirt
👖 jean pantalon
👗 robe
👟 basket chaussure
🧢 casquette
⚠️ attention danger
🚫 interdit
⛔ sens interdit stop
✅ oui fait valide ok
✔️ oui fait coche
❌ non croix faux
❓ question
❗ important exclamation
➕ plus ajouter
➖ moins
✖️ fois multiplier
➡️ droite fleche
⬅️ gauche fleche
⬆️ haut fleche
⬇️ bas fleche
🔄 recharger
♻️ recyclage
🆗 ok
🆘 secours aide
🔴 rouge rond
🟢 vert rond
🔵 bleu rond
🇫🇷 france francais french
🇧🇪 belgique belge
🇨🇭 suisse
🇨🇦 canada quebec
🇱🇺 luxembourg
🇩🇪 allemagne allemand
🇪🇸 espagne espagnol
🇮🇹 italie italien
🇵🇹 portugal portugais
🇬🇧 royaume uni angleterre anglais
🇮🇪 irlande
🇳🇱 pays bas hollande
🇩🇰 danemark
🇸🇪 suede
🇳🇴 norvege
🇫🇮 finlande
🇵🇱 pologne
🇬🇷 grece
🇺🇦 ukraine
🇷🇺 russie
🇹🇷 turquie
🇲🇦 maroc
🇩🇿 algerie
🇹🇳 tunisie
🇸🇳 senegal
🇨🇮 cote ivoire
🇨🇲 cameroun
🇺🇸 etats unis amerique usa
🇧🇷 bresil
🇲🇽 mexique
🇯🇵 japon japonais
🇨🇳 chine chinois
🇮🇳 inde
🇰🇷 coree
🇦🇺 australie
🇪🇺 europe union
`;
