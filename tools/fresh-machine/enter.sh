#!/bin/sh
# Runs a command inside a machine, as one of its users: enter.sh MACHINE DEBIAN NODE USER COMMAND
# It is started in namespaces of its own, so that every mount and process of the machine ends with it.
set -e
exec 2>&1
machine=$1 debian=$2 node=$3 user=$4 command=$5

mount --make-rprivate /
mkdir -p "$machine/changes" "$machine/work" "$machine/root"
mount -t overlay overlay -o "lowerdir=$debian,upperdir=$machine/changes,workdir=$machine/work" "$machine/root"
cd "$machine/root"
mount -t proc proc proc
mount --rbind /sys sys
mount -t tmpfs -o mode=755 tmpfs dev
for device in null zero full random urandom tty; do
  touch "dev/$device"
  mount --bind "/dev/$device" "dev/$device"
done
ln -s /proc/self/fd dev/fd
mkdir dev/pts dev/shm
mount -t devpts -o newinstance,ptmxmode=666 devpts dev/pts
ln -s pts/ptmx dev/ptmx
mount -t tmpfs -o mode=1777 tmpfs dev/shm
mkdir -p -m 1777 tmp/.X11-unix
for shared in $node $SHARED; do
  if [ -d "$shared" ]; then mkdir -p "./$shared"; else touch "./$shared"; fi
  mount --bind "$shared" "./$shared"
done
unset SHARED

# Not chroot: inside one, the browser couldn't build its own walls.
mkdir -p old
pivot_root . old
umount -l /old
home=$(getent passwd "$user" | cut -d: -f6)
cd "$home"
[ ! -d velmora-mail ] || cd velmora-mail
PATH=$node/bin:/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin
exec setpriv --reuid "$user" --regid "$user" --init-groups env HOME="$home" USER="$user" sh -c "$command"
