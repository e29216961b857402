// Node has four threads for files. Each that reads from a drive that hangs is gone until that answers, and with the
// last one goes all saving. Their number counts only before the first module is loaded.

process.env.UV_THREADPOOL_SIZE ??= '32';
