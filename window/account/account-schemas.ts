/** Validates the account forms. The input is never trimmed, because a password may begin or end with a space. */

import { z } from 'zod'

const email = z.email('Please enter a valid email address')
const anyPassword = z.string().min(1, 'Password is required')

export const PASSWORD_MIN_LENGTH = 8

export const signInSchema = z.object({ email, password: anyPassword })

export const signUpSchema = z
  .object({
    email,
    password: z.string().min(PASSWORD_MIN_LENGTH, `Password must be at least ${PASSWORD_MIN_LENGTH} characters`),
    confirmPassword: z.string().min(1, 'Please confirm your password'),
  })
  .refine(({ password, confirmPassword }) => password === confirmPassword, {
    path: ['confirmPassword'],
    message: "Passwords don't match",
  })

export const reauthSchema = z.object({ password: anyPassword })
