import { normalizeText } from '../reading/text.ts'

/** Common first names. Other names are recognised by the verbs around them. */
const FIRST_NAMES = `
Aaron Abby Abigail Adam Adrian Aisha Alan Albert Alex Alexander Alexandra Alfred Ali Alice Alicia Alina Alison Amanda Amber
Amelia Amina Amir Amy Ana Anaïs Andrea Andreas Andrew Andy Angela Angelika Anil Anita Anja Anke Ann Anna Anne Annette Annika
Anthony Antoine Anton Antonia Antonio Arjun Arne Arthur Astrid Audrey Aurélie Axel Aylin Barbara Beate Beatrice Ben Benjamin
Bernd Bernhard Beth Birgit Björn Boris Brian Brigitte Britta Bruno Camille Carl Carla Carlos Carmen Carol Caroline Carsten
Catherine Cécile Charles Charlie Charlotte Chiara Chloé Chris Christa Christian Christina Christine Christoph Christopher Claire
Clara Claudia Clément Colin Cora Cornelia Dagmar Daniel Daniela Danny Dave David Deborah Denise Dennis Diana Diego Dieter Dirk
Dominik Dora Doris Dorothea Ed Eduard Edward Ela Elena Eli Elias Elif Elise Elisabeth Elizabeth Elke Ella Ellen Elsa Emil Emilia
Emily Emma Emre Eric Erik Erika Esther Eva Evelyn Fabian Fatima Felix Fenja Finn Fiona Florence Florian François Frank Franz
Franziska Fred Frederik Frieda Friedrich Gabi Gabriel Gabriele George Gerd Giulia Gisela Greta Guillaume Gustav Hana Hanna Hannah
Hans Harald Harry Hassan Heike Heinz Helen Helena Helene Helga Henning Henri Henrik Henry Holger Hugo Ian Ida Idris Ilse Imran
Ines Inès Inga Ingrid Irene Isa Isabel Isabelle Ivan Jack Jacob Jakob James Jan Jana Jane Janet Janine Jasmin Jason Jasper Javier Jean
Jenny Jens Jessica Jim Jo Joachim Joanna Jochen Joe Joel Johan Johanna Johannes John Jonas Jonathan Jörg Jorge José Joseph Josephine Josh
Juan Judith Jule Julia Julian Julie Julien Jürgen Jutta Kai Karen Karin Karl Karla Kasimir Kate Katharina Kathrin Katie Katja
Katrin Kemal Ken Kerstin Kevin Kim Klara Klaus Konrad Kristina Kurt Lara Lars Laura Laurent Léa Leah Leila Lena Leo Leon Leonie
Lilly Lily Lina Linda Linus Lisa Liz Lorenz Lotte Lou Louis Louise Luca Lucas Lucia Lucie Lucy Luis Luisa Lukas Luke Lydia
Maja Malik Malte Manfred Manon Manuel Mara Marc Marcel Marco Marcus Margaret Margarete Maria Marie Marina Mario Marion Marit
Mark Markus Marlene Marta Martha Martin Martina Mary Mateo Mathieu Mathilde Matt Matteo Matthew Matthias Max Maya Mehmet Mei
Melanie Mia Michael Michaela Michel Miguel Mike Mila Milan Mina Miriam Mohamed Mona Monika Moritz Murat Nadia Nadine Nancy Naomi
Natalie Nathalie Nia Nick Nicola Nicolas Nicole Niklas Nils Nina Noah Noemi Nora Norbert Odile Olaf Ole Oliver Olivia Olivier
Omar Oskar Oscar Otto Pablo Pamela Pascal Patricia Patrick Paul Paula Pauline Pavel Pedro Peggy Pete Peter Petra Phil Philipp Philippe
Pia Pierre Priya Rachel Rafael Raj Ralf Rebecca Regina Reiner Renate René Richard Rita Rob Robert Robin Rolf Roman Ronja Rosa
Ruben Rudi Ruth Ryan Sabine Sabrina Sally Sam Samir Samuel Sandra Sanjay Sara Sarah Saskia Sebastian Selma Severin Sibylle Silke
Silvia Simon Simone Sofia Sofie Sonja Sophia Sophie Stefan Stefanie Stella Stephan Stephen Steve Steven Sue Susan Susanne Svenja
Sven Sylvia Tamara Tanja Tara Tariq Ted Teresa Theo Theresa Thomas Thorsten Tilda Till Tim Timo Tina Tobias Tom Toni Tony Torsten
Tristan Ulf Ulrich Ulrike Ursula Uta Uwe Valentin Valerie Vanessa Vera Verena Veronika Victor Victoria Viktor Vincent Vivian
Walter Wei Wendy Werner Wiebke Wilhelm William Wolfgang Xavier Yara Yasmin Yuki Yusuf Yves Yvonne Zoe Zoé
`

const firstNames = new Set(normalizeText(FIRST_NAMES).trim().split(/\s+/))

export const isFirstName = (name: string) => firstNames.has(normalizeText(name))
