// The call to the online service in the name of the signed-in account. There is no sign-in yet, so every call fails
// as one without an account does.

export type Api = (route: string, options?: RequestInit) => Promise<Response>;

export const api: Api = async () => {
  throw Object.assign(new Error('Sign in through Your boards first.'), { status: 401 });
};
