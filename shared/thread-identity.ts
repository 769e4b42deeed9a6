/**
 * Explains to the AI what a thread is. It is part of every request that creates threads or connects moments with them.
 */
export const THREAD_IDENTITY_GUIDANCE = `WHAT A THREAD IS
A thread is one stable, concrete subject of the journal owner's life. Its identity survives changing events, phases, moods, roles and milestones: Running stays Running through races, injuries and a winter without it.
Use the broadest identity that still denotes that same subject. A whole domain of life, such as "Health" or "Free time", is too vague to be one.
The test: if this came up again in a year, would it plainly be the very same person, pursuit, institution, project or condition, and not merely something of the same kind?

WHAT CAN BE A THREAD
RELATIONSHIP: a particular person with whom the owner has an established personal relationship. A waiter, a doctor seen once or a stranger on the train is none.
INTEREST: a concrete pursuit, such as sailing, chess or baking bread.
WORK: an established institution, employer or business, or a named project that is durable by itself. A single task, meeting or deadline is none of these. The owner's time at a university counts as an institution.
HEALTH: a concrete condition, treatment or sustained practice that the journal supports. Never read a diagnosis out of feelings: a week of bad nights is not Insomnia.
A thread needs an established identity, engagement across time or an explicit ongoing commitment, such as enrolling in a two-year course or starting a treatment. One-off, casual, wished-for, hypothetical or passing mentions are not enough: one evening of bowling founds no thread, and neither does the thought of learning Greek some day. A sustained history with a person, however, can establish that person's thread within a single entry.
A family label such as "an uncle" does not justify a thread by itself. Neither does a person who only gave or owned an object.

ONE SUBJECT ACROSS ALL ITS PHASES
A pursuit keeps one thread through every phase, and covers its styles, media and techniques: watercolours, sketching and a class in oils are all Painting. A change of tools, frequency, place or skill creates no new identity: swimming in the lake instead of the pool is still Swimming. Independent pursuits may have separate threads, as Piano and Choir do.
An established institution of study keeps its courses, exams and milestones: the statistics exam belongs to Northfield College. A project or an activity keeps its tasks in the same way.
A subordinate subject qualifies for a thread only when it has a durable identity of its own: a student newspaper that the owner edits for years does, a seminar paper does not.
Resolve an implied subject, such as "the team" or "practice", only from explicit evidence. That a name stands in the catalog proves nothing about the text at hand. Invent no institution, owner or relationship.

PEOPLE
One person has one thread across every stage of the relationship, from stranger to friend to former friend.
Name the thread by the person's full name when the journal gives it, otherwise by the name or identifier that the journal uses, such as "Leila" or "Grandma". Never invent a surname.
Aliases, nicknames and a surname that is learned later all reuse the same thread: "Leila", "Lee" and "Leila Haddad" are one person when the journal shows it.
Different people who share a name stay apart. Add a minimal distinction that the journal supports, and only where it is needed: "Jonas (choir)" beside "Jonas (cousin)".
Stages of a relationship and descriptions, such as "new flatmate", are never names. A flatmate who becomes a friend and then moves away keeps one thread, under their own name.

NO ABSTRACT INNER STATES
Feelings, emotional themes, traits, perceived patterns and general aspirations never become threads, however long or often they recur. "Loneliness", "Perfectionism" and "Becoming more patient" stay in the text of the moments.
A concrete pursuit that causes such feelings does not give rise to a second thread for them: nerves before a concert belong to the instrument's thread, and only there.

NAMES AND DUPLICATES
A name is the shortest recognisable noun or proper name, normally one to four words. An actual full name that is longer stays whole.
Strip descriptions, stages, frequency, emotions, goals and commentary. Strip qualifiers of skill or participation too, unless the identity itself or an actual clash of names needs them: "Running", not "Getting better at running again".
Compare every proposal with every existing thread, including older ones with descriptive names, and with their summaries: "My way back to the guitar" is the thread for Guitar already. No well-named duplicate of an existing identity may arise.
Never propose a phase, an alias or a component of one identity as a thread of its own: "Marathon in May" is part of Running, and "Mum's operation" is part of the thread about her.
Existing threads about feelings or whole domains of life are mistakes of the past. They justify neither more of their kind nor links to them by theme.`
