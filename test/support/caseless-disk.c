/* A folder whose names are found whatever their letter case and stay as they were written, as on a Mac's disk.
 * All else passes through to the store:  caseless-disk STORE FOLDER [option...] */
#define _GNU_SOURCE
#define FUSE_USE_VERSION 31
#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <fuse.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

static int store;

struct found {
  char path[PATH_MAX];
};

/* The path in the store, each name as it was written there; the last one may be new. */
static struct found find(const char *path) {
  struct found at = {"."};
  char names[PATH_MAX], *rest = NULL;
  snprintf(names, sizeof names, "%s", path);
  for (char *name = strtok_r(names, "/", &rest); name; name = strtok_r(NULL, "/", &rest)) {
    struct stat stat;
    size_t length = strlen(at.path);
    char folder[PATH_MAX];
    memcpy(folder, at.path, length + 1);
    snprintf(at.path + length, sizeof at.path - length, "/%s", name);
    if (!fstatat(store, at.path, &stat, AT_SYMLINK_NOFOLLOW)) continue;
    int opened = openat(store, folder, O_RDONLY | O_DIRECTORY);
    DIR *entries = opened < 0 ? NULL : fdopendir(opened);
    for (struct dirent *entry; entries && (entry = readdir(entries));)
      if (!strcasecmp(entry->d_name, name)) snprintf(at.path + length, sizeof at.path - length, "/%s", entry->d_name);
    if (entries) closedir(entries);
  }
  return at;
}

#define AT(name) find(name).path
static int result(int outcome) { return outcome < 0 ? -errno : 0; }

static void *on_init(struct fuse_conn_info *kernel, struct fuse_config *config) {
  (void)kernel;
  config->use_ino = 1;
  config->attr_timeout = config->entry_timeout = config->negative_timeout = 0;
  return NULL;
}
static int on_getattr(const char *path, struct stat *stat, struct fuse_file_info *file) {
  return result(file ? fstat(file->fh, stat) : fstatat(store, AT(path), stat, AT_SYMLINK_NOFOLLOW));
}
static int on_readlink(const char *path, char *target, size_t size) {
  ssize_t length = readlinkat(store, AT(path), target, size - 1);
  if (length >= 0) target[length] = 0;
  return result(length);
}
static int on_mknod(const char *path, mode_t mode, dev_t device) { return result(mknodat(store, AT(path), mode, device)); }
static int on_mkdir(const char *path, mode_t mode) { return result(mkdirat(store, AT(path), mode)); }
static int on_unlink(const char *path) { return result(unlinkat(store, AT(path), 0)); }
static int on_rmdir(const char *path) { return result(unlinkat(store, AT(path), AT_REMOVEDIR)); }
static int on_symlink(const char *target, const char *path) { return result(symlinkat(target, store, AT(path))); }
static int on_link(const char *from, const char *to) { return result(linkat(store, AT(from), store, AT(to), 0)); }
static int on_rename(const char *from, const char *to, unsigned flags) {
  struct found source = find(from), target = find(to);
  /* Another spelling of the same entry is its new name. */
  if (!strcmp(source.path, target.path)) strcpy(strrchr(target.path, '/'), strrchr(to, '/'));
  return result(renameat2(store, source.path, store, target.path, flags));
}
static int on_chmod(const char *path, mode_t mode, struct fuse_file_info *file) {
  (void)file;
  return result(fchmodat(store, AT(path), mode, 0));
}
static int on_chown(const char *path, uid_t user, gid_t group, struct fuse_file_info *file) {
  (void)file;
  return result(fchownat(store, AT(path), user, group, AT_SYMLINK_NOFOLLOW));
}
static int on_utimens(const char *path, const struct timespec times[2], struct fuse_file_info *file) {
  (void)file;
  return result(utimensat(store, AT(path), times, AT_SYMLINK_NOFOLLOW));
}
static int on_open(const char *path, struct fuse_file_info *file) {
  int opened = openat(store, AT(path), file->flags & ~O_CREAT);
  file->fh = opened;
  return result(opened);
}
static int on_create(const char *path, mode_t mode, struct fuse_file_info *file) {
  int opened = openat(store, AT(path), file->flags | O_CREAT, mode);
  file->fh = opened;
  return result(opened);
}
static int on_truncate(const char *path, off_t size, struct fuse_file_info *file) {
  if (file) return result(ftruncate(file->fh, size));
  int opened = openat(store, AT(path), O_WRONLY);
  if (opened < 0) return -errno;
  int outcome = result(ftruncate(opened, size));
  close(opened);
  return outcome;
}
static int on_read(const char *path, char *bytes, size_t size, off_t at, struct fuse_file_info *file) {
  (void)path;
  ssize_t length = pread(file->fh, bytes, size, at);
  return length < 0 ? -errno : length;
}
static int on_write(const char *path, const char *bytes, size_t size, off_t at, struct fuse_file_info *file) {
  (void)path;
  ssize_t length = pwrite(file->fh, bytes, size, at);
  return length < 0 ? -errno : length;
}
static int on_release(const char *path, struct fuse_file_info *file) {
  (void)path;
  return result(close(file->fh));
}
static int on_readdir(const char *path, void *list, fuse_fill_dir_t add, off_t at, struct fuse_file_info *file,
                      enum fuse_readdir_flags flags) {
  (void)at, (void)file, (void)flags;
  int opened = openat(store, AT(path), O_RDONLY | O_DIRECTORY);
  DIR *entries = opened < 0 ? NULL : fdopendir(opened);
  if (!entries) return -errno;
  for (struct dirent *entry; (entry = readdir(entries));) {
    struct stat stat = {.st_ino = entry->d_ino, .st_mode = entry->d_type << 12};
    add(list, entry->d_name, &stat, 0, 0);
  }
  closedir(entries);
  return 0;
}

static const struct fuse_operations operations = {
    .init = on_init,         .getattr = on_getattr, .readlink = on_readlink, .mknod = on_mknod,
    .mkdir = on_mkdir,       .unlink = on_unlink,   .rmdir = on_rmdir,       .symlink = on_symlink,
    .link = on_link,         .rename = on_rename,   .chmod = on_chmod,       .chown = on_chown,
    .utimens = on_utimens,   .open = on_open,       .create = on_create,     .truncate = on_truncate,
    .read = on_read,         .write = on_write,     .release = on_release,   .readdir = on_readdir,
};

int main(int count, char **words) {
  umask(0);
  store = count > 2 ? open(words[1], O_PATH | O_DIRECTORY) : -1;
  if (store < 0) return 2;
  words[1] = words[0];
  return fuse_main(count - 1, words + 1, &operations, NULL);
}
