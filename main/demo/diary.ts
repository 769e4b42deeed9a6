/** A sample diary of five months, to try out the program. Lines with three stars separate the days. */
const TEXT = `
New year, new notebook, same cold kitchen. Jonas made coffee while I sat on the windowsill and watched the neighbours
sweep up last night's paper. I said I wanted three things from this year: to run the river half marathon in May, to
play one piece on the cello from beginning to end, and to stop answering mail after eight.

He said that was two things too many. Then he wrote them on a card and stuck it to the fridge, which is how I know
that he means to hold me to it.

Lena rang at noon. She is thinking of leaving the hospital. She said it lightly, between a story about fireworks and
one about soup, and I noticed too late that it was the reason for the call.

* * *

First run of the year, four kilometres along the river, and my legs felt borrowed. The path was all ice and dogs. I
turned round at the old lock, and walked the last part so that my breath would stop sounding like a kettle.

* * *

Unpacked the cello. One string had given up over the holidays. I played scales on the other three until Jonas closed
the door, gently, and then the second door.

* * *

Back at the office. Petra put the plans of the Linden library on the big table and said that the city wants the
reading room open by autumn. Everyone nodded as if autumn were a place far away.

* * *

Went to see Dad. The operation on his knee is set for the end of the month, and he talks about it like a man who has
booked a holiday that he does not want to go on. He has already moved a chair next to the stove "for afterwards".

We sorted Mum's seed packets, which he keeps in the drawer with the batteries. Most of them are years too old. He
would not let me throw away a single one, so I took the whole drawer home and promised to try them on the allotment.

On the train back I thought about how he never says that he is afraid. He says that the hospital food is supposed to
be good.

* * *

New string on the cello, new teacher too. Mr Adeyemi listened to me for a minute, moved my elbow by two centimetres,
and it sounded like another instrument. He says that I play as if somebody were about to interrupt me.

* * *

Slept badly again. Awake at four, building the library in my head and then taking it down. I got up in the end and
drew the staircase on the back of an envelope, which helped more than lying there being sensible.

* * *

Lena came for dinner and stayed until one. She is not only tired of the hospital, she is tired of being the one who
copes. I wanted to give advice and made pancakes instead. I think that was right.

* * *

The site visit. The Linden library has been empty for six years, and it smells of wet paper and pigeons. Petra walked
ahead with her torch, and I stood in the reading room under the broken skylight, and there was snow on the floor in
the exact shape of the opening above.

I know what the room should be now. All our drawings fill it with shelves. It should stay empty in the middle, under
the light, with the shelves around it like people around a fire.

I did not say it aloud. Petra had a call with the city, and I told myself that I would draw it first.

* * *

Six kilometres, slowly. The left knee complained at five. Dad's knee and my knee, a family business.

* * *

Drew the empty middle until my hand hurt. In the evening Jonas looked at it for a long time and asked where the books
were. I said that they were all looking at each other. He said, "Show Petra that one."

* * *

Did not show Petra that one. There was a meeting about fire doors, and then another meeting about the first meeting.

* * *

Showed Petra. I had meant to explain it well, and instead I put the drawing on her desk between her coffee and her
telephone and said, "I think we have it the wrong way round."

She looked at it with her coat on. She said that it loses us two hundred metres of shelves and that the city will ask
about every one of them. Then she took off her coat. We sat there until seven, and she pinned my sheet over the old
plan, not beside it.

I walked home the long way, over both bridges. I was proud for the whole of the first one and frightened for the whole
of the second.

* * *

Mr Adeyemi has given me a real piece, a slow little sarabande. "Eight bars," he said, "and you are not allowed to like
them yet."

* * *

Carried Dad's shopping up and pretended that I happened to be in the area. He pretended to believe it. We watched a
quiz, and he knew every river in Asia.

* * *

Jonas has been asked to go to Bergen for work, for three months, from March. He told me while he was hanging up the
washing, with his back to me. I said, "That sounds wonderful." It does. I also counted the shirts.

* * *

Dad's operation. I sat in the corridor with Lena, who knows far too much about corridors. She explained to me what
each sound meant until I asked her to stop, and then she held my hand and told me about a patient who had smuggled in
a tortoise.

It went well. He woke up and asked whether the knee was the right one. The doctor said yes. Dad said, "I meant, was it
the correct one," and was so pleased with himself that the nurse laughed too.

Lena was somebody else in there: quick, calm, known by everyone. On the way out I said that it would be a loss if she
left. She said, "For whom?" I have been thinking about that all evening.

* * *

Stayed in Dad's flat to get it ready. Moved the rugs, found eleven single gloves and a letter from Mum that I did not
read.

* * *

Ran before work for the first time in my life. Nobody was on the path but a heron and me, and the heron had the better
posture.

* * *

The city wants to see the new plan next week. Petra said "the new plan" in front of everybody, and looked at me, and
then asked who had eaten her yoghurt.

* * *

Dad is home. He does his exercises to the radio news, ten bends for each minister. He can get from the bed to the
stove and from the stove to the window, and he has opinions on everything that he sees from there.

I told him about Bergen. He was quiet for a while, and then he said that he and Mum had once spent a winter apart,
when he worked on the dam, and that he still has every one of her letters, and that she wrote mostly about the cat.
"It's not the three months," he said. "It's whether you tell each other about the cat."

* * *

Eight bars of the sarabande without stopping. They are not beautiful, but they are eight, and in that order.

* * *

Argued with Jonas about nothing, that is, about the dishwasher, that is, about March. We were both very polite. I
would rather that he had thrown a fork.

* * *

Presented to the city. Twelve people, one of them asleep. A woman from the library itself, Mrs Okafor, asked the only
question that mattered: "Where would a child sit?" I said, "On the floor, in the sun." She wrote that down.

* * *

We talked at last. We walked to the lock and back with our hands in our own pockets, and I said that I was not afraid
of his going, I was afraid of finding out that I was fine without him. He said that he was afraid of exactly the same
thing, and that it seemed a silly reason not to see the fjords.

So he is going. And I am going to visit in May, after the race, and we are both going to write, on paper, about the
cat. We do not have a cat. We stood on the bridge and discussed its character until we were too cold to go on.

* * *

The knee again, at seven kilometres this time. It is a dull pain on the outside, worse on the stairs. I have decided
not to look it up, and then I looked it up.

* * *

Lena has handed in her notice. She sent a photo of the letter and one of her shoes. I rang her at once, and we both
talked at the same time, and then neither of us did.

* * *

First day at the allotment. It is a rectangle of mud with a shed that leans like somebody listening. I planted
nothing. I drank tea from the flask and made a list of what Mum would have done first.

* * *

The city said yes. Petra read out the letter standing on a chair. There are conditions, four pages of them, and the
money for the skylight has to come from somewhere else. But the middle stays empty.

Everybody went for a drink. I had one, and then I went back up to the office to fetch my scarf, and stood in front of
the drawing by myself for a moment. I thought of ringing Mum. It still happens, mostly with good news.

I rang Dad. He said, "Of course they said yes," as if he had been in the room.

* * *

Saw a physiotherapist, who watched me walk up and down the corridor and said that my hips were "on holiday". Two weeks
without running, and an exercise with a rubber band that makes me look like an angry crab.

* * *

Sowed Mum's seeds in trays on every windowsill: tomatoes, sweet peas, and something labelled only "the good ones".
Jonas has had to move his coffee cup three times.

* * *

Did not sleep. It is not worry exactly, more like a lamp that somebody forgot to turn off. Answered four mails at two
in the morning and broke my one rule in a single night.

* * *

A bad day with Petra. She had promised the builders the stair drawings for today, and nobody had told me. I stayed
calm until the lift. Then I stood in the lift with my forehead against the mirror and went up and down twice.

When I came out, she was there, with both our coats. She said that she does that too, promises things, when she is
afraid that a project will slip away. It was the first time that I heard her use the word. We did the drawings
together, badly, and sent them at nine.

Afterwards I told her about my rule of eight o'clock. She said, "Then tell me at five to eight, and I will be quiet."
We shall see.

* * *

Crab exercises. Dad does his, I do mine, on the telephone. He counts for both of us, and he cheats.

* * *

Something green in the tray of "the good ones". Only one, bent over like a question mark.

* * *

Lena slept for eleven hours, then baked bread, then rang me to say that she had no idea who she was on a Tuesday.

* * *

Played the whole first half for Mr Adeyemi. He closed his eyes, and I thought that he had had enough, but he only
said, "There. You stopped apologising in bar nine."

I asked him how one gets used to being heard. He said that one does not, one only gets curious about it. He played the
same bars after me, on my cello, and it was so plain and so sad that I forgot to look at his fingers.

I practised until ten with the window open a little. Somebody across the yard clapped, twice, and I turned off the
light and sat on the floor and laughed.

* * *

Allowed to run again: three kilometres, on the flat, "like a person who has time". It did not hurt. I was so careful
that a child on a scooter overtook me and apologised.

* * *

Mrs Okafor came to the office with a box of photographs of the old reading room. In one of them, from long ago, a girl
is lying on the floor in a patch of sun with a book on her face.

* * *

Jonas has started a pile for Bergen in the hall. Jumpers, a lamp, the good knife. I took the knife back.

* * *

Mum's birthday. Dad wanted to go to the cemetery on his own two feet, so we went at the speed of his stick, Lena on
one side and I on the other. It took us forty minutes from the gate. He greeted people's names on the way as if he
were walking through the village.

We had brought the first sweet pea, far too early and far too small, in a yoghurt pot. Dad dug the hole with a spoon.
He told her about the knee, about the library, about Lena's notice, in that order, like news from the radio.

Afterwards there was cake, and we read out the letter that I had found in the drawer. It was about the cat. Of course
it was about the cat.

* * *

Five kilometres. The first blossom on the path by the lock, and I ran past it twice so that it counted.

* * *

Slept through. Seven hours. I woke up and thought that I was ill.

* * *

The skylight costs more than the whole roof. Petra has a list of foundations, and I have a list of what we could leave
out. Neither list is long.

* * *

Jonas's last free day. We did everything that we always do, and on purpose: the market, the bad cinema, soup. In the
dark of the film I noticed that I was learning him by heart, and stopped, and ate the popcorn.

At home he played me a recording that he had made in secret. It was me, practising, through two closed doors, from
January until now. You can hear it turn into music, around the middle of February, for about four seconds.

I did not know what to say. I said that the microphone was quite good.

* * *

Put the tomatoes out into the shed for the night, to make them brave. Went back at ten with a blanket for them.

* * *

Lena helped at the allotment. She digs as she does everything, as if somebody's life depended on it. By noon we had
four beds, two blisters and a plan for her to do a course in spring: teaching first aid to children.

* * *

Wrote to three foundations about the skylight. "We ask for light" was my first sentence. Petra crossed it out, and
then, an hour later, wrote it back in.

* * *

Took Jonas to the ferry. We were too early, as always, and stood about like people in a play who had forgotten their
lines. He had the card from the fridge in his wallet. He said that he would bring it back when all three things were
done.

I waved until I could not tell which of the dots was him, and then I went on waving for a while, to be safe.

The flat is very tidy. I put his cup in the middle of the table, to have somebody to disagree with.

* * *

First evening alone. Ate toast over the sink, played scales with all the doors open.

* * *

Nine kilometres! The knee said nothing. At the turn I was so happy that I said good morning to a bollard.

* * *

Letter from Bergen. It rains sideways, his landlady sings, and the cat, he writes, "has found work in the harbour and
is hardly ever home".

* * *

The builders opened the floor of the reading room and found a second floor under it, oak, almost whole, under sixty
years of green linoleum. The foreman rang me and not Petra. He said, "You should see this before somebody decides
something."

I went in my lunch hour. They had cleaned one square metre, and it was the colour of honey. I lay down on it. The
foreman looked at the ceiling with me for a bit and then said that he would get on.

It changes the budget, for once in our direction. I have never before been rescued by linoleum.

* * *

Told Dad about the oak. He came on the bus, by himself, with his stick, to look at it. He knocked on it twice and
said, "They knew what they were doing," which is the highest praise that he has.

* * *

A headache, and too much coffee, and a meeting that could have been a postcard. Answered the last mail at five to
eight. Petra wrote back a single full stop.

* * *

The other half of the sarabande is harder, because it remembers the first half. Mr Adeyemi says that this is what
second halves are for.

* * *

Lena's first lesson, in a gymnasium with thirty eight-year-olds. I was allowed to be the unconscious person. They put
me on my side with great care and covered me with eleven jackets.

She was wonderful. She knelt on the floor and asked them what they were afraid of, and one boy said, "Of doing it
wrong." She said, "Then do it wrong, but do it." I lay under the jackets and thought that nobody had ever told her
that.

Afterwards we ate chips on the steps, and she said that she did know who she was on a Tuesday. "At least on this one."

* * *

Twelve kilometres with a stitch and a headwind. Not every run is a metaphor.

* * *

Frost in the night. Two tomatoes lost, "the good ones" unharmed. They have leaves like little hands, and nobody at the
allotments can tell me what they are.

* * *

I miss him most at the moment when I turn the key and nobody says "Is that you?" I have started to say it myself.

* * *

A foundation has answered. They would pay for half of the skylight, if the other half is found by the end of May, and
they would like to come and see the room. Petra has asked me to lead them through. Me, not her.

I practised on Dad. He sat in his kitchen and played a rich old lady with a small dog, and asked such impertinent
questions about money that I lost the thread twice. "Don't sell it to me," he said in the end, in his own voice. "Just
tell me what you saw when you first went in."

So I told him about the snow on the floor.

* * *

Wrote to Jonas about the snow, the foundation and the cat, who has sent us a postcard of a herring.

* * *

Slept four hours, and it did not matter. Some nights are only long.

* * *

Massage for the calves, which I cannot recommend to anybody who has secrets.

* * *

The visit. Two women and a man in beautiful shoes. It was raining, and the light was grey, and I thought: that's it,
then. But I told it as I had told it to Dad. When I came to the snow, the older woman walked into the middle of the
room, on the oak, and looked up, and stood there.

Nobody spoke. I have learned that from the cello, that one can leave a rest alone.

They will let us know. Petra drove me home and did not say a word about it until we had stopped. Then she said, "I
could not have done that." I said that she had given me the coat. She did not know what I meant, and I was too tired
to explain.

* * *

Lena has borrowed my bicycle, my rain jacket and, I think, my running socks.

* * *

Ran with Lena on my bicycle beside me. She rang the bell at every kilometre and shouted medical advice. Fifteen.
Fifteen!

* * *

The neighbour from across the yard spoke to me at the bins. It was he who had clapped. He is called Emil, he is
eighty, he used to play the viola, and he says that I rush the repeats.

* * *

A letter that was not about the cat. Jonas has been offered another half-year in Bergen. He has not answered yet. He
wanted to write it by hand, so that I could be angry in my own time.

* * *

I am not angry. I was, from the letter box to the second floor.

* * *

Rang Jonas, and we talked for two hours, until my ear was hot. He does not want the half-year. He wants me to have
been asked. I said that I wanted him to have wanted it a little, so that his coming home would be worth something.
There was a long silence, and then we both started to laugh, because it was exactly the conversation from the bridge,
only with worse sound.

He will say no to the half-year and yes to two weeks in the autumn. I will come in May, after the race. The cat, he
says, has been told.

I slept like a stone in a river.

* * *

Played for Emil, at his kitchen table, with his windows wide open. He beat time with a teaspoon. He is right about the
repeats.

* * *

Three weeks until the race, and the plan says to run less now. It is much harder than running more. I cleaned the
oven.

* * *

The reading room has its first new window. The glaziers had written their names on the frame, where the plaster will
cover them. I asked for the pen.

* * *

Dad walked to the baker's without his stick. He noticed only on the way back, and then he was so startled that he sat
down on a wall.

* * *

Argued with the heating engineer, who wants a pipe across my empty middle. I said "no" without saying "sorry" first.
It was in bar nine, so to speak.

* * *

Rain on the allotment, all of it at once. I sat in the shed and listened. It still leans, but it is dry.

* * *

They said yes. The foundation pays its half, and the older woman, whose name I am not supposed to know, pays the other
half herself. In the letter there is one sentence by hand: "I used to lie on that floor."

I ran down to Mrs Okafor's little office with the box of photographs, and we looked at the girl with the book on her
face. We shall never know. We both know.

Petra shut her door, and one could hear her shouting for joy in there, quite softly, for about a minute. Then she came
out and asked about the fire doors.

* * *

Everybody at the office is suddenly an expert on skylights. I went home at four, because I could.

* * *

The sarabande from beginning to end, for the first time, alone, with one wrong note that I have grown fond of. I have
put a tick on the fridge, where the card was.

* * *

Last long run before the race. My legs are ready, my head is writing excuses.

* * *

Lena has a contract: forty schools, from September. She read it to me on the telephone, with the page numbers.

* * *

"The good ones" are in flower. Small, blue, and open only in the morning. Dad came to look at them, bent down, with
both knees, and said at once, "Those are from the dam. She picked them when she visited me." He had not known that she
had kept the seeds.

* * *

Emil has lent me his metronome for the race. He could not be made to see why that would not help.

* * *

Nervous. Tried on the race shirt and then wore it all evening, like a child before a birthday.

* * *

The race. I had slept for three hours, and it was already warm at eight. Lena stood at kilometre five with a cowbell,
Dad at kilometre ten, on a folding chair, with a sign that said only "KNEES". At fourteen it began to hurt, at sixteen
I was sure, at eighteen I thought of the heron.

And on the last bridge, the one where we had invented the cat, there was Jonas. He was supposed to be in Bergen. He
had taken the night ferry, and he was holding up the card from the fridge, and he ran beside me in his good shoes as
far as the barrier.

Two hours, eleven minutes and some seconds that I shall keep to myself. I cried into a banana.

* * *

I cannot walk down stairs. Jonas carries my cup for me and says that it is only fair.

* * *

Breakfast for everybody at Dad's. He has hung the sign over the stove, and he bent down for the butter without holding
on to anything. Nobody said a word, but Lena kicked me under the table.

* * *

My medal hangs on the desk lamp at the office. Petra has measured it and says that it is not to scale.

* * *

The new stairs are in at the library, exactly as on the back of that envelope. I went up and down six times, sideways,
because of my legs.

* * *

Jonas has to go back for the last weeks, and I am going with him for a few days of them. Packed: two jumpers, the good
knife.

* * *

On the ferry. Nobody here knows that I have a library. I slept on a bench with my shoes under my head and woke up
between mountains.

* * *

Bergen. It does rain sideways. The landlady really does sing, in the stairwell, where it sounds best. We walked up
above the town until we could see the harbour, and he showed me the office where he has been all this time, a window
with a lamp in it, our lamp.

I had imagined his life here as a room without me. It is not. There is a second hook by the door, and on it hangs a
jumper that I had been looking for since March.

* * *

Rain, and a museum of nothing but ropes. We were in there for two hours, and I would go again.

* * *

Fish soup, and then more fish soup. I have not thought of a staircase for three days.

* * *

Borrowed a cello in the music shop by the harbour and played them the sarabande, because the man had asked what I
wanted to hear. A customer with a pram stood still until it was over. I did not rush the repeats.

* * *

There is a cat. It sits on the wall behind his office, grey, with one torn ear, and looks as though it worked in the
harbour. Jonas swears that he has never seen it before. We told it everything.

In the evening we talked about the autumn, about whether one could live in two places, and about who would water the
good ones. We decided nothing. It was the best conversation that we have had about it.

* * *

Home again. Emil had watered everything, the doormat included.

* * *

At the library they have started on the frame of the skylight. For the first time there is a patch of real sun on the
oak, about as large as a child. I took off my shoes and stood in it.

* * *

The card is back on the fridge, with three ticks, the last of them in pencil, because I did answer one mail at nine.
It is warm enough to write on the windowsill with my feet outside.

I read this notebook from the beginning today. In January I wrote that my legs felt borrowed. I think that most things
did. I was waiting for somebody to ask for them back.

Lena is coming for dinner, and Dad, on foot, and Emil with his viola, who says that the sarabande is lonely by itself.
Jonas comes home in three weeks. I have bought a new notebook, and I have written nothing in it yet but the names of
everyone who will be there tonight.
`

/** The days of the sample diary. Each day is a list of paragraphs. */
export const DEMO_DIARY: string[][] = TEXT.split('* * *').map((day) =>
  day
    .trim()
    .split('\n\n')
    .map((paragraph) => paragraph.replaceAll('\n', ' ')),
)
