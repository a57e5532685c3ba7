const ADDRESS = /^[^\s@]{1,64}@[^\s@]{1,253}\.[^\s@]{2,}$/;

export const cleanEmail = (text: string) => text.trim().toLowerCase();

export const isEmailAddress = (cleaned: string) => cleaned.length <= 254 && ADDRESS.test(cleaned);
